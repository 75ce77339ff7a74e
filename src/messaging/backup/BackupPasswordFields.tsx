import { TextField } from '../../kit/TextField';
import './BackupPasswordFields.css';

interface BackupPasswordFieldsProps {
  password: string;
  setPassword: (password: string) => void;
  /** The same once more, where a slip would cost the whole file. */
  again?: string;
  setAgain?: (password: string) => void;
}

export function BackupPasswordFields(props: BackupPasswordFieldsProps) {
  const { password, setPassword, again, setAgain } = props;
  return (
    <>
      <TextField
        type="password"
        className="backup-password"
        autoComplete="new-password"
        placeholder="пароль бэкапа (от 8 символов)"
        aria-label="Пароль бэкапа"
        data-first-focus
        value={password}
        onChange={(event) => setPassword(event.target.value)}
      />
      {setAgain && (
        <TextField
          type="password"
          className="backup-password"
          autoComplete="new-password"
          placeholder="ещё раз"
          aria-label="Пароль бэкапа ещё раз"
          value={again}
          onChange={(event) => setAgain(event.target.value)}
        />
      )}
    </>
  );
}
