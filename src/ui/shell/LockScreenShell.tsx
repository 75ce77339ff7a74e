import { CallWindow } from '../../calls/ui/CallWindow';
import { LoginMatter } from '../../visuals/particles/LoginMatter';
import { DotTitle } from '../../visuals/title/DotTitle';
import { useLockScreen } from './lock-screen';
import './LockScreenShell.css';

/** The whole application as a stranger may see it who picks up the locked phone. */
export function LockScreenShell() {
  const hasCall = useLockScreen((lockScreen) => lockScreen.hasCall);
  return (
    <div className="lock-screen-shell">
      <LoginMatter centered />
      {!hasCall && (
        <div className="lock-screen-title">
          <DotTitle text="ORVANTA" />
          <p role="status">Входящий звонок…</p>
        </div>
      )}
      <CallWindow />
    </div>
  );
}
