import { takeNewNames } from '../cabins/directory/new-names';
import { isFriend } from '../calls/controller';
import { NS, type XmlElement } from '../chats/stanza';
import { type BareJid, bareJid, jidResource } from '../common/jid';
import { rateLimit } from '../common/rate-limit';
import { canCall } from '../platform/can-call';
import { getLocalJid } from '../session/runtime';
import { answerSearch, takeCard } from './cards';
import { currentTalk, takeHello } from './session/current';
import { refuse } from './session/incoming';
import { OutgoingTalk } from './session/outgoing';
import { parseLinkSignal, sendLinkSignal } from './signal';

/** What is only said by somebody who counts on a session. */
const SIGNS_OF_LIFE = ['accept', 'challenge', 'offer'];

/**
 * More than the devices of one person say within a minute, beside a session. Each answer takes its time
 * on this device's line, and behind one request after the other the user couldn't do anything else.
 */
const MOST_SIGNALS = 60;
const MOST_REQUESTS = 10;
const MINUTE_MS = 60_000;

const heardAt = new Map<string, readonly number[]>();

/** Takes what a device of somebody has sealed for this one. */
export function takeLinkControl(message: XmlElement, _ageMs: number, deviceId: number): void {
  const signal = parseLinkSignal(message, deviceId);
  const ownJid = getLocalJid() ?? '';
  const meant = jidResource(message.attrs.to ?? '');
  const isForAnother = meant !== '' && meant !== jidResource(ownJid);
  if (!signal || isForAnother) return;
  const { action, sid, person, from } = signal;
  if (person === bareJid(ownJid) || !isFriend(person)) return;
  const talk = currentTalk();
  const isOfTalk = talk?.sid === sid;
  if (!isOfTalk && !mayBeHeard(person, '', MOST_SIGNALS)) return;
  if (action === 'hello') {
    // A refusal would speak for the person, whose other devices ring.
    if (!canCall()) return;
    if (mayBeHeard(person, action, MOST_REQUESTS)) takeHello(signal);
    else refuse(signal);
  } else if (action === 'find') answerSearch(signal);
  else if (action === 'card') {
    takeCard(signal);
    const card = message.getChild('link', NS.LINK);
    if (card) void takeNewNames(card, person);
    if (talk instanceof OutgoingTalk) void talk.takeCard(signal);
  } else if (isOfTalk) talk.take(signal);
  // The session has ended here, perhaps together with the program.
  else if (SIGNS_OF_LIFE.includes(action)) sendLinkSignal(from, 'bye', sid).catch(() => {});
}

function mayBeHeard(person: BareJid, action: string, most: number): boolean {
  const key = `${person} ${action}`;
  const times = rateLimit(heardAt.get(key) ?? [], performance.now(), MINUTE_MS, most);
  if (times) heardAt.set(key, times);
  return times !== null;
}
