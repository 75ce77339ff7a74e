import { currentAccount } from '../chats/account';
import { jidLocal } from '../common/jid';
import { useGeoChoice } from './choice';

/** What stands at the own pin, here and on the maps of others. */
export function ownLook(defaultIcon: string): { icon: string; nick: string } {
  const { icon, nick } = useGeoChoice.getState();
  return { icon: icon || defaultIcon, nick: nick || jidLocal(currentAccount().jid) || 'я' };
}
