import { isFriend } from '../calls/controller';
import type { XmlElement } from '../chats/stanza';
import { bareJid, jidResource } from '../common/jid';
import { getLocalJid } from '../session/runtime';
import { answerSearch, takeCard } from './cards';
import { currentTalk, takeHello } from './session/current';
import { OutgoingTalk } from './session/outgoing';
import { parseLinkSignal, sendLinkSignal } from './signal';

/** What is only said by somebody who counts on a session. */
const SIGNS_OF_LIFE = ['accept', 'challenge', 'offer'];

/** Takes what a device of somebody has sealed for this one. */
export function takeLinkControl(message: XmlElement): void {
  const signal = parseLinkSignal(message);
  const ownJid = getLocalJid() ?? '';
  const meant = jidResource(message.attrs.to ?? '');
  const isForAnother = meant !== '' && meant !== jidResource(ownJid);
  if (!signal || isForAnother) return;
  const { action, sid, person, from } = signal;
  if (person === bareJid(ownJid) || !isFriend(person)) return;
  const talk = currentTalk();
  if (action === 'hello') takeHello(signal);
  else if (action === 'find') answerSearch(signal);
  else if (action === 'card') {
    takeCard(signal);
    if (talk instanceof OutgoingTalk) void talk.takeCard(signal);
  } else if (talk?.sid === sid) talk.take(signal);
  // The session has ended here, perhaps together with the program.
  else if (SIGNS_OF_LIFE.includes(action)) sendLinkSignal(from, 'bye', sid).catch(() => {});
}
