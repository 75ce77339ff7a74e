import { useSession } from '../../chats/store';
import { jidDomain, jidLocal } from '../../common/jid';
import { useSettings } from '../../platform/settings';
import { PassportScreen } from '../../services/passport/PassportScreen';
import { askToLogOut } from '../settings/log-out';

export function PassportPlace() {
  const jid = useSession((session) => session.jid ?? '');
  return (
    <PassportScreen
      displayName={jidLocal(jid) || 'Me'}
      domain={jidDomain(jid)}
      jid={jid}
      onLogout={askToLogOut}
      onSettings={() => useSettings.getState().setOpen(true)}
    />
  );
}
