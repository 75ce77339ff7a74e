import { type FormEvent, useState } from 'react';
import { Button } from '../../kit/Button';
import { TextField } from '../../kit/TextField';
import { showToast } from '../../kit/toast';
import { formatDeskId } from '../desk-id';
import { startLinkByNumber } from '../link';
import { PinField } from './PinField';

/** To a computer whose number and PIN somebody has told. */
export function NumberForm() {
  const [pin, setPin] = useState('');
  const [number, setNumber] = useState('');

  function open(event: FormEvent): void {
    event.preventDefault();
    const refusal = startLinkByNumber(number, pin);
    if (refusal) showToast(refusal);
    else setPin('');
  }

  return (
    <form className="link-plate link-dial" aria-label="Связь по номеру" onSubmit={open}>
      <p className="link-lead">Номер, если ника нет в списке.</p>
      <TextField
        caption="Номер"
        inputMode="numeric"
        autoComplete="off"
        placeholder="123 456 789"
        value={number}
        onChange={({ target }) => setNumber(formatDeskId(target.value))}
      />
      <PinField name="PIN" example="цифры с того компьютера" pin={pin} onPin={setPin} />
      <Button type="submit" kind="primary">
        Открыть
      </Button>
    </form>
  );
}
