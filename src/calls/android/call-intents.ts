import { isNativeAndroid, phonePlugin } from '../../bridge/mobile';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { isRecord } from '../../common/record';
import { logCallStep } from '../../media/peer/report';
import { omemoManager } from '../../omemo/manager';
import { callController, INVITATION_LIFE_MS, isFriend } from '../controller';
import { sendCallNotice } from '../signals';
import type { CallControllerEvent, CallSession } from '../types';
import { clearCallNotification, notifyIncomingCall } from './call-notice';

const LOOK_EVERY_MS = 500;
/** Callers don't repeat their invitation more often. */
const ASK_EVERY_MS = 4_000;
const LONGEST_ID = 256;

type Action = 'accept' | 'decline';

/** What the user has pressed on a notice, until it can be done. */
interface Choice {
  action: Action;
  id: string;
  peer: BareJid;
  madeAt: number;
  askedAt: number;
}

let choice: Choice | null = null;
let ringingId: string | null = null;
let timer: ReturnType<typeof setInterval> | undefined;

/**
 * Answers and declines as the user does it on the phone's notices, also a call that has woken the
 * phone and is not known to this page yet. Gives the end of that.
 */
export function followCallIntents(): () => void {
  const life = new AbortController();
  const { signal } = life;
  const onVisible = async () => {
    if (document.hidden) return;
    await checkCallIntent();
    callController.dropStaleRinging();
  };
  document.addEventListener('visibilitychange', onVisible, { signal });
  if (isNativeAndroid()) {
    const onIntent = ({ detail }: CustomEventInit) => {
      void checkCallIntent(detail === 'accept' ? detail : undefined);
    };
    window.addEventListener('orvanta-call-intent', onIntent, { signal });
    const onDecline = () => void checkCallIntent('decline');
    window.addEventListener('orvanta-call-decline', onDecline, { signal });
    signal.addEventListener('abort', callController.on(noteRinging));
    void checkCallIntent();
  }
  return () => {
    life.abort();
    clearInterval(timer);
    timer = undefined;
    choice = null;
  };
}

/** `heard` is what the phone has already said; which call it meant only the intent tells. */
async function checkCallIntent(heard?: Action): Promise<void> {
  const { action = heard, sid, from } = await takeCallIntent();
  const ringing = ringingCall();
  // Without a name it can only be the call that rings.
  const id = sid || ringing?.id;
  const peer = from || (ringing?.id === id && ringing?.peerJid);
  if (!action || !id || !peer || id.length > LONGEST_ID) return;
  choice = { action, id, peer, madeAt: Date.now(), askedAt: 0 };
  carryOut();
  keepLooking();
}

function noteRinging(event: CallControllerEvent): void {
  if (event.type !== 'state') return;
  const { session } = event;
  const isRinging = session.direction === 'incoming' && session.state === 'ringing';
  const before = ringingId;
  ringingId = isRinging ? session.id : null;
  if (ringingId === before) return;
  if (!isRinging) {
    // It was answered or declined in another way, or is over.
    if (choice?.id === before) choice = null;
    clearCallNotification();
    return;
  }
  void notifyIncomingCall(session);
  keepLooking();
  // Everybody else hears first that it rings.
  queueMicrotask(carryOut);
}

/** The phone doesn't always say when the user has pressed something. */
function keepLooking(): void {
  timer ??= setInterval(() => {
    if (ringingId) void checkCallIntent();
    carryOut();
    if (ringingId || choice) return;
    clearInterval(timer);
    timer = undefined;
  }, LOOK_EVERY_MS);
}

function carryOut(): void {
  if (!choice) return;
  const { action, id, peer, madeAt, askedAt } = choice;
  const ringing = ringingCall();
  const isHere = ringing?.id === id && ringing.peerJid === peer;
  const canSend = useSession.getState().conn === 'online' && omemoManager.canEncrypt();
  const now = Date.now();
  if (isHere && action === 'decline') {
    choice = null;
    void callController.rejectIncoming();
  } else if (isHere && canSend) {
    choice = null;
    logCallStep('ok', 'ответ по нажатию на уведомлении');
    void callController.acceptIncoming();
  } else if (now - madeAt > INVITATION_LIFE_MS || (!isHere && callController.isBusy)) {
    choice = null;
  } else if (!isHere && canSend && isFriend(peer) && now - askedAt >= ASK_EVERY_MS) {
    choice.askedAt = now;
    logCallStep('info', 'запрашиваем защищённое приглашение после пробуждения', id);
    void sendCallNotice(peer, 'request', id);
  }
}

function ringingCall(): CallSession | null {
  const { current } = callController;
  return current?.direction === 'incoming' && current.state === 'ringing' ? current : null;
}

async function takeCallIntent(): Promise<{ action?: Action; sid: string; from: BareJid }> {
  const intent = await phonePlugin('KeepAlive')
    ?.takeCallAction()
    .catch(() => undefined);
  const { action, sid, from } = isRecord(intent) ? intent : {};
  return {
    ...((action === 'accept' || action === 'decline') && { action }),
    sid: typeof sid === 'string' ? sid : '',
    from: bareJid(typeof from === 'string' ? from : ''),
  };
}
