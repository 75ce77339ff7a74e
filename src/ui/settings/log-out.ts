import { askFirst } from '../../kit/question';
import { logoutXmpp } from '../../session/logout';

export async function askToLogOut(): Promise<void> {
  if (await askFirst('Выйти из аккаунта?', 'Выйти')) await logoutXmpp();
}
