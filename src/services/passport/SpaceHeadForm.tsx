/*
 * Asks for the master password and, once it is accepted, shows the rights gained and a button to
 * give them up. Whether they are active is read from a shared store, so a successful unlock swaps
 * the form for the notice without a result being passed back. The typed password, the busy flag
 * and the error live in this component alone.
 */
import { type FormEvent, useState } from 'react';
import {
  endSpaceHeadSession,
  MASTER_PASSWORD_MIN,
  unlockSpaceHead,
  useSpaceHead,
} from '../../cabins/directory/space-head';
import { Button } from '../../kit/Button';
import { TextField } from '../../kit/TextField';
import { errorText } from '../../platform/failure';
import './SpaceHeadForm.css';

const TITLE = 'Я глава пространства';

/** For whoever looks after the server. The password is gone with the run. */
export function SpaceHeadForm() {
  const isActive = useSpaceHead((head) => head.isActive);
  const [password, setPassword] = useState('');
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');

  async function submit(event: FormEvent): Promise<void> {
    // Keeps the browser from submitting the form itself, which would load a page and end the run.
    event.preventDefault();
    // Empties the field before the wait, so the password does not stay in it after a failure. The
    // call below still gets the typed text, because `password` is the constant of this render.
    setPassword('');
    setError('');
    setBusy(true);
    // The rejection becomes the error text, so the line that clears the busy flag is reached after
    // a failure too.
    await unlockSpaceHead(password).catch((failure) => setError(errorText(failure)));
    setBusy(false);
  }

  if (isActive) {
    return (
      <section className="space-head" aria-label={TITLE}>
        <h3>{TITLE}</h3>
        <p>
          Вы глава этого пространства – до выхода из аккаунта. Пока можно удалять каюты, в том числе
          чужие.
        </p>
        <Button onClick={endSpaceHeadSession}>Забыть на этот запуск</Button>
      </section>
    );
  }
  return (
    <form className="space-head" aria-label={TITLE} onSubmit={(event) => void submit(event)}>
      <h3>{TITLE}</h3>
      <TextField
        type="password"
        aria-label="Мастер-пароль"
        placeholder="Мастер-пароль"
        autoComplete="off"
        spellCheck={false}
        disabled={isBusy}
        value={password}
        onChange={({ target }) => setPassword(target.value)}
      />
      <Button type="submit" disabled={isBusy || password.trim().length < MASTER_PASSWORD_MIN}>
        {isBusy ? 'Проверяем…' : 'Подтвердить'}
      </Button>
      {error && <p role="alert">{error}</p>}
    </form>
  );
}
