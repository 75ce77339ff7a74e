import { Button } from '../../kit/Button';
import { setGuestMode } from '../../services/guest-mode';
import { PassportScreen } from '../../services/passport/PassportScreen';
import { Icon, type IconName } from '../../visuals/icons';

export function GuestPassport() {
  return <PassportScreen displayName="Гость" domain="" jid="" onLogout={leaveGuestMode} />;
}

export function FamilyNeeded() {
  return (
    <AccountNeeded icon="chat" title="Чаты, Dezad и звонки – для семьи">
      Они работают внутри пространства семьи. Войдите в аккаунт семьи, и они откроются здесь же.
    </AccountNeeded>
  );
}

export function LinkNeedsAccount() {
  return (
    <AccountNeeded icon="link" title="Link – для аккаунта семьи">
      Номер, PIN и доступ без подтверждения включаются после входа.
    </AccountNeeded>
  );
}

interface AccountNeededProps {
  icon: IconName;
  title: string;
  children: string;
}

function AccountNeeded({ icon, title, children }: AccountNeededProps) {
  return (
    <div className="no-chat account-needed">
      <Icon name={icon} size={40} />
      <h2>{title}</h2>
      <p>{children}</p>
      <Button kind="primary" onClick={leaveGuestMode}>
        Войти в аккаунт
      </Button>
    </div>
  );
}

/** The login screen takes the place of the services. */
function leaveGuestMode(): void {
  setGuestMode(false);
}
