import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { countOf } from '../../common/text';
import { askFirst } from '../../kit/question';
import { showError, showToast } from '../../kit/toast';
import {
  deleteMessageForMe,
  moderateMessage,
  retractMessage,
} from '../../messaging/sending/message-actions';
import { textOutbox } from '../../messaging/sending/outbox';
import { errorText } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { confirmAndRefocus, requestComposerFocus } from '../parts/focus';
import { useListState } from '../parts/list-state';
import type { ChatFacts } from './chat-facts';

const SHOWN_FAILURES = 3;

const WAITING_TEXT = 'Нет связи с сервером. У всех удалится, как только она появится.';

const UNSENT_QUESTION = 'Удалить сообщение?\n\nОно ещё не отправлено.';
const OWN_IN_GROUP_QUESTION = 'Удалить сообщение у всех участников группы?';
const MODERATE_QUESTION = [
  OWN_IN_GROUP_QUESTION,
  '',
  'Это модерация: нужны права модератора или владельца.',
  'Сообщение исчезнет и из истории группы на сервере. Где его уже получили, оно останется.',
].join('\n');
const RETRACT_QUESTION = [
  'Удалить сообщение у всех?',
  '',
  '• В Orvanta – исчезнет.',
  '• Другие приложения на Android и iOS отзыв в личке могут не применить: у них он работает только в группах. Там сообщение останется.',
  '• Гарантии нет: сеть XMPP децентрализована.',
].join('\n');

export async function askDeleteForMe(chat: ChatFacts, { id }: ChatMessage): Promise<void> {
  if (await confirmAndRefocus('Удалить сообщение только на этом устройстве?')) {
    deleteMessageForMe(chat.jid, id);
  }
}

/** Asks, then deletes a message for everybody: one's own, or in a room anyone's as its moderator. */
export async function askDeleteForAll(chat: ChatFacts, message: ChatMessage): Promise<void> {
  if (!(await confirmAndRefocus(questionFor(chat, message)))) return;
  const isOnlyHere = textOutbox().isOnlyHere(message.id);
  try {
    await deleteForAll(chat, message);
    if (!isOnlyHere && !isOnline()) showToast(WAITING_TEXT);
  } catch (error) {
    showError(error);
    requestComposerFocus();
  }
}

export async function askDeleteSelectedForMe(
  chat: ChatFacts,
  selected: readonly ChatMessage[],
): Promise<void> {
  if (selected.length === 0) return;
  const question = `Удалить ${messagesOf(selected.length)} на этом устройстве?`;
  if (!(await askFirst(question, 'Удалить'))) return;
  for (const { id } of selected) deleteMessageForMe(chat.jid, id);
  useListState.getState().endSelection();
}

/** Deletes the chosen messages one after the other; what fails is told once, at the end. */
export async function askDeleteSelectedForAll(
  chat: ChatFacts,
  selected: readonly ChatMessage[],
): Promise<void> {
  if (selected.length === 0) return;
  const messages = chat.isRoom ? selected : selected.filter(({ mine }) => mine);
  if (messages.length === 0) {
    showToast('В личке удалить у всех можно только свои сообщения.');
    return;
  }
  if (!(await confirmAndRefocus(bulkQuestion(chat, messages.length, selected.length)))) return;

  // The deletion goes on when another chat is opened, whose list has nothing to do with it.
  const isOpen = () => useSession.getState().activeJid === chat.jid;
  const failures: string[] = [];
  for (const [index, message] of messages.entries()) {
    const deletion = { current: index + 1, all: messages.length };
    if (isOpen()) useListState.setState({ deletion });
    try {
      await deleteForAll(chat, message);
    } catch (error) {
      failures.push(errorText(error));
    }
  }
  if (isOpen()) useListState.setState({ deletion: null, selection: null });
  const [requested, failed] = [messages.length, failures.length];
  const ok = requested - failed;
  appLog.info('msg', 'bulk delete done', { peer: chat.jid, requested, ok, failed });
  if (failed === 0) {
    if (!isOnline()) showToast(WAITING_TEXT);
    return;
  }
  const reasons = [...new Set(failures)].slice(0, SHOWN_FAILURES);
  showToast([`Удалено ${ok} из ${requested}.`, '', 'Не получилось:', ...reasons].join('\n'));
}

function messagesOf(count: number): string {
  return countOf(count, 'сообщение', 'сообщения', 'сообщений');
}

const isOnline = (): boolean => useSession.getState().conn === 'online';

function questionFor({ isRoom }: ChatFacts, { id, mine }: ChatMessage): string {
  if (textOutbox().isOnlyHere(id)) return UNSENT_QUESTION;
  if (!isRoom) return RETRACT_QUESTION;
  return mine ? OWN_IN_GROUP_QUESTION : MODERATE_QUESTION;
}

function deleteForAll({ jid, isRoom }: ChatFacts, { id }: ChatMessage): Promise<void> {
  return isRoom ? moderateMessage(jid, id) : retractMessage(jid, id);
}

function bulkQuestion({ isRoom }: ChatFacts, count: number, selected: number): string {
  if (isRoom) {
    return `Удалить ${messagesOf(count)} у всех в группе?\n\nДля чужих нужны права модератора или владельца.`;
  }
  const skipped = selected - count;
  return [
    `Удалить ${countOf(count, 'своё сообщение', 'своих сообщения', 'своих сообщений')} у всех?`,
    '',
    'Другие приложения на Android и iOS могут не применить отзыв в личке – у них сообщения останутся.',
    ...(skipped > 0 ? ['', `Чужих пропущено: ${skipped}.`] : []),
  ].join('\n');
}
