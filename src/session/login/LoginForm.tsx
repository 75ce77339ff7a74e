import { type InputHTMLAttributes, type SubmitEvent, useEffect, useRef } from 'react';
import { useSession } from '../../chats/store';
import { Button } from '../../kit/Button';
import { HelpPopover } from '../../kit/HelpPopover';
import { Icon, type IconName } from '../../visuals/icons';
import { LoginQuestions } from './LoginQuestions';
import { type LoginFields, logInManually } from './manual-login';

/** Browsers lend nobody else the storage and the locks that keys need. */
const INSECURE_PAGE =
  'Страница открыта без HTTPS, поэтому шифрование здесь не работает. Откройте её по адресу https://…';

interface LoginFormProps {
  fields: LoginFields;
  onChange(changed: Partial<LoginFields>): void;
  profilePath: string;
  onGuest?: () => void;
}

export function LoginForm({ fields, onChange, profilePath, onGuest }: LoginFormProps) {
  const isConnecting = useSession((session) => session.conn === 'connecting');
  const error = useSession((session) => session.error);
  const formRef = useKeptFocus(isConnecting);
  const { user, password, domain } = fields;

  function submit(event: SubmitEvent) {
    event.preventDefault();
    void logInManually(fields);
  }

  return (
    <div className="login-scroll">
      {/* Not checked by the browser: it would speak its own language, not the application's. */}
      <form ref={formRef} className="login-form" noValidate onSubmit={submit}>
        <header className="login-head">
          <h1 className="login-title">ORVANTA</h1>
          <HelpPopover title="Вопросы о входе" support>
            <LoginQuestions profilePath={profilePath} />
          </HelpPopover>
        </header>
        <Field
          id="user"
          label="Логин"
          icon="contact"
          placeholder="maria"
          autoComplete="username"
          value={user}
          disabled={isConnecting}
          onChange={(event) => onChange({ user: event.target.value })}
        />
        <Field
          id="password"
          label="Пароль"
          icon="lock"
          type="password"
          autoComplete="current-password"
          value={password}
          disabled={isConnecting}
          onChange={(event) => onChange({ password: event.target.value })}
        />
        <Field
          id="domain"
          label="Домен сервера"
          icon="globe"
          placeholder="family.example"
          inputMode="url"
          autoComplete="url"
          value={domain}
          disabled={isConnecting}
          onChange={(event) => onChange({ domain: event.target.value })}
        />
        <Button
          type="submit"
          kind="primary"
          className={isConnecting ? 'login-submit busy' : 'login-submit'}
          disabled={isConnecting || !user.trim() || !password}
        >
          {isConnecting ? 'Подключение…' : 'Войти'}
        </Button>
        {onGuest && <Button onClick={onGuest}>Войти без аккаунта</Button>}
        {!isSecureContext && <ErrorLine text={INSECURE_PAGE} />}
        {error && <ErrorLine key={error} text={error} />}
      </form>
    </div>
  );
}

interface FieldProps extends InputHTMLAttributes<HTMLInputElement> {
  id: string;
  label: string;
  icon: IconName;
}

function Field({ id, label, icon, ...input }: FieldProps) {
  return (
    <div className="login-field">
      <label htmlFor={id}>{label}</label>
      <input id={id} name={id} required autoCapitalize="none" spellCheck={false} {...input} />
      <Icon name={icon} size={18} className="login-field-icon" />
    </div>
  );
}

/** In a low window the form scrolls, and what went wrong must not stay below its edge. */
function ErrorLine({ text }: { text: string }) {
  const lineRef = useRef<HTMLParagraphElement>(null);
  useEffect(() => {
    lineRef.current?.scrollIntoView({ block: 'nearest' });
  }, []);
  return (
    <p ref={lineRef} className="login-error" role="alert">
      <Icon name="warning" size={18} className="login-error-icon" />
      {text}
    </p>
  );
}

/**
 * Starts in the first empty field. Fields lose the focus while they are disabled, also when the
 * application tries to connect again by itself; whoever was typing goes on where they were.
 */
function useKeptFocus(isConnecting: boolean) {
  const formRef = useRef<HTMLFormElement>(null);
  const fieldRef = useRef<HTMLInputElement | null>(null);
  useEffect(() => {
    const form = formRef.current;
    const keep = ({ target }: FocusEvent) => {
      fieldRef.current = target instanceof HTMLInputElement ? target : null;
    };
    form?.addEventListener('focusin', keep);
    // A phone would answer with its keyboard, over the form.
    if (!matchMedia('(pointer: coarse)').matches) {
      fieldRef.current = form?.querySelector<HTMLInputElement>('input[value=""]') ?? null;
    }
    return () => form?.removeEventListener('focusin', keep);
  }, []);
  useEffect(() => {
    if (!isConnecting && document.activeElement === document.body) fieldRef.current?.focus();
  }, [isConnecting]);
  return formRef;
}
