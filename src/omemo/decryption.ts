import { getBridge } from '../bridge/bridge';
import { stableIdOf } from '../chats/message-ids';
import type { XmlElement } from '../chats/stanza';
import type { MessageLock } from '../chats/types';
import { base64ToBytes } from '../common/bytes';
import { OF_CONTROL, OF_MOMENT, type PayloadRef } from '../common/crypto-requests';
import { type BareJid, bareJid } from '../common/jid';
import { openOmemoPayload } from '../common/omemo-payload';
import { appLog } from '../platform/log';
import { beginProcess, finishProcess, noteProcessStep } from '../platform/process-journal';
import { runSteps } from '../platform/steps';
import {
  DecryptFailure,
  explainFailure,
  RepeatedMessage,
  waitForApproval,
} from './decrypt-failure';
import type { DeviceLists } from './device-lists';
import { type DeviceKey, type Envelope, readEnvelope } from './envelope';
import type { HeldMessages } from './held-messages';
import { createLastingTask } from './lasting-task';
import type { Login, Surroundings } from './login';
import type { DecryptOptions } from './message-encryption';
import type { OlderKeys } from './older-keys';
import { payloadCacheAddress } from './payload-address';
import type { PeerPins } from './peer-pins';
import { omemoPlan } from './plan';
import type { Publication } from './publication';
import { encryptedElement, omemoTraceId } from './recognise';
import type { Repairs } from './repairs';
import type { StartUp } from './start-up';
import { WorkerRefusal } from './worker-life';

const OPEN_LATER_MS = 5_000;

/** A received message on its way to being opened. */
interface Received extends Envelope {
  /** The person behind the stanza. */
  sender: BareJid;
  isGroup: boolean;
  /** null when the message only carries keys. */
  payload: PayloadRef | null;
  historyReplay: boolean;
  isOfLostDevice: boolean;
  /** When it was written; null when that was just now. */
  sentAt: number | null;
  /** The sender may have written that time. */
  isTimeClaimed: boolean;
  /** A kept key tells that it was opened before, and then it doesn't open. */
  isOnce: boolean;
  stanzaId: string;
  trace: string;
}

/** Opens messages. One that doesn't open leaves a hint why, under its sender. */
export function createDecryption(
  login: Login,
  { keys, trust, mayHearOfUser }: Pick<Surroundings, 'keys' | 'trust' | 'mayHearOfUser'>,
  parts: {
    lists: DeviceLists;
    pins: PeerPins;
    held: HeldMessages;
    publication: Publication;
    startUp: StartUp;
    repairs: Repairs;
    olderKeys: OlderKeys;
  },
) {
  const { lists, pins, held, publication, startUp, repairs, olderKeys } = parts;
  const hints = new Map<string, string>();
  /** Messages whose key had been used before. Many are opened at the same time. */
  const spent = new WeakSet<XmlElement>();
  const locks = new WeakMap<XmlElement, MessageLock>();
  const openingLater = createLastingTask({
    name: 'opening of messages that found no keys',
    pauseMs: OPEN_LATER_MS,
    isOnline: () => !login.isOver && login.captureOperation().client !== null,
    async run() {
      await keys.workerLoadAccount(login.account);
      void runSteps(omemoPlan.keysReady);
      return true;
    },
  });

  function receive(
    stanza: XmlElement,
    envelope: Envelope,
    sender: BareJid,
    options: DecryptOptions,
  ): Received {
    const { historyReplay = false, isOfLostDevice = false, isOnce = false, stamp } = options;
    const { isTimeClaimed = false } = options;
    const { senderDevice, ivB64, payloadB64 } = envelope;
    const { from = '', to = login.account, type } = stanza.attrs;
    const isGroup = type === 'groupchat';
    const destination = bareJid(isGroup ? from : to);
    const context = { sender, senderDevice, isGroup, destination, ivB64, payloadB64 };
    const hash = payloadB64 && payloadCacheAddress(context);
    // An element of the same name before the sealed one would leave it without an id, like a moment's.
    const id = stableIdOf(stanza) || ivB64;
    const ownId = `${id}${options.isControl ? OF_CONTROL : ''}`;
    const messageId = options.isOfMoment ? OF_MOMENT : ownId;
    const payload = hash && { ivB64, payloadB64, hash, messageId };
    const trace = omemoTraceId(stanza);
    const stanzaId = stanza.attrs.id ?? '';
    const content = { payload: payload || null, trace };
    const facts = { historyReplay, isOfLostDevice, sentAt: stamp ?? null, isOnce, stanzaId };
    return { ...envelope, ...content, ...facts, isTimeClaimed, sender, isGroup };
  }

  async function open(message: Received): Promise<string> {
    const { sender, senderDevice, historyReplay, sentAt, trace } = message;
    await pins.hydratePeerIdentityPins(sender);
    login.checkReceiving();
    // Where no host keeps the past, what was read before its owner took the device off the list is read anew.
    const isPast = sentAt !== null && !getBridge().historyPut;
    if (!isPast || !trust.wasLetIn(sender, senderDevice)) checkApproval(message);
    const known = await openWithKeptKey(message);
    login.checkReceiving();
    if (known !== null) {
      if (message.isOnce) throw new RepeatedMessage('opened before');
      noteProcessStep(trace, 'ok', 'Открыто сохранённым ключом');
      return known;
    }
    // To let its sender in wouldn't open what was never meant for this device.
    if (isPast) ownKeyIn(message);
    checkApproval(message);
    // Should this try fail after all, the next one finds the key that it has kept.
    message.isOnce = false;
    checkAuthorship(message);
    // Not for the past: it says nothing about the devices that people have now.
    if (!historyReplay) lists.noteSenderDevice(sender, senderDevice);
    const key = ownKeyIn(message);
    if (key.isPreKey) await checkFirstDevice(message);
    const text = await openKey(message, key);
    login.checkReceiving();
    repairs.noteOpened(sender, senderDevice);
    if (key.isPreKey) {
      publication.renewPreKeys();
      await lists.meet(sender);
      // Only now is it known whose key the new session is bound to.
      await pins.reloadPeerIdentityPins(sender);
      checkApproval(message);
      // Nobody sends a session without a text but to replace a broken one.
      if (!message.payload) void runSteps(omemoPlan.sessionRepaired, sender);
    }
    const session = key.isPreKey ? 'первое сообщение (prekey)' : 'текущий ключ';
    const detail = `сеанс шифрования, ${session}, ${text.length} знаков`;
    noteProcessStep(trace, 'ok', 'Расшифровано', detail);
    return text;
  }

  /**
   * Of what this device has written itself it has the keys, or the id. If not, another one has written
   * it with the same keys, or this one did before it came back to old ones.
   */
  function checkAuthorship(message: Received): void {
    const { sender, senderDevice, sentAt, stanzaId, payload, historyReplay } = message;
    const isFromHere = sender === login.account && senderDevice === login.deviceId;
    if (!isFromHere || historyReplay) return;
    if (sentAt !== null) {
      if (payload) olderKeys.noteUnknown(sentAt);
    } else if (!login.ownTransports.has(stanzaId)) {
      startUp.noteTwin();
    }
  }

  /** Fails while the user has to look at the sender's device; this very one needs no approval. */
  function checkApproval(message: Received): void {
    const { sender, senderDevice, isOfLostDevice, sentAt, isTimeClaimed } = message;
    if (sender === login.account && senderDevice === login.deviceId) return;
    const { reason } = trust.resolveDeviceTrust(sender, senderDevice, { recordUnknown: false });
    const isHeard = isOfLostDevice
      ? trust.maySendAway(sender, senderDevice)
      : sentAt !== null && !isTimeClaimed && trust.wasSentAwayAfter(sentAt, sender, senderDevice);
    if (reason === 'identity_changed' || (reason && !isHeard)) throw waitForApproval(reason);
  }

  /**
   * The first devices of somebody are trusted unseen, and in a room its owner could name anybody as the
   * sender. So the account of the person has to know the device.
   */
  async function checkFirstDevice({ sender, senderDevice, isGroup }: Received): Promise<void> {
    if (!isGroup || trust.hasRosterBaseline(sender)) return;
    const isTheirs = await lists.isTheirs(senderDevice, sender);
    login.checkReceiving();
    if (!isTheirs) throw waitForApproval('new_device');
  }

  function ownKeyIn({ keys: sealedKeys, senderDevice }: Received): DeviceKey {
    const { account, deviceId } = login;
    const own = sealedKeys.find(
      (key) => key.deviceId === deviceId && (!key.jid || bareJid(key.jid) === account),
    );
    if (own) return own;
    const others = sealedKeys.map((key) => key.deviceId).join(', ');
    const hint = `no-key: rid ${deviceId}, sid ${senderDevice}, rids [${others}]`;
    throw new DecryptFailure(hint, false, 'not_sealed');
  }

  /** What was opened before needs no session, which the past would only disturb. */
  async function openWithKeptKey({ payload }: Received): Promise<string | null> {
    if (!payload) return null;
    const { ivB64, payloadB64, hash, messageId } = payload;
    const key = await keys
      .workerGetCachedPayloadKey(login.account, hash, messageId)
      .catch((error) => {
        const isRepeated = error instanceof WorkerRefusal && error.code === 'RepeatedMessage';
        throw isRepeated ? new RepeatedMessage(error.message) : error;
      });
    if (!key) return null;
    try {
      return openOmemoPayload(base64ToBytes(key), base64ToBytes(ivB64), base64ToBytes(payloadB64));
    } catch (error) {
      appLog.warn('omemo', 'kept payload key does not fit', error);
      return null;
    }
  }

  async function openWithSession(
    { sender, senderDevice, payload }: Received,
    { body, isPreKey }: DeviceKey,
  ): Promise<string> {
    const sealed = [login.account, sender, senderDevice, body, isPreKey] as const;
    if (payload) return (await keys.workerDecryptPayload(...sealed, payload)).text;
    await keys.workerDecryptKey(...sealed);
    return '';
  }

  async function openKey(message: Received, key: DeviceKey): Promise<string> {
    try {
      return await openWithSession(message, key);
    } catch (error) {
      login.checkReceiving();
      if (!(error instanceof WorkerRefusal)) throw error;
      // Another copy of the message was being opened at the same time, and its key is used up.
      const known = await openWithKeptKey(message);
      if (known !== null) return known;
      appLog.warn('omemo', 'decrypt try failed', { sender: message.sender, error });
      const failure = explainFailure(error, { ...message, ...key });
      // A repair that didn't arrive must not call forth another one.
      const isNews = !failure.lock && !message.historyReplay && message.payload;
      if (isNews && (message.isGroup || mayHearOfUser(message.sender))) {
        repairs.noteUnopened(message.sender, message.senderDevice);
      }
      throw failure;
    }
  }

  /** The keys can't be used, for instance because the disk is full; the message itself is all right. */
  function withoutKeys(error: unknown): DecryptFailure {
    startUp.noteUnreadable(error);
    openingLater.request();
    return new DecryptFailure(String(error), false, 'no_keys');
  }

  /** A worker that hung, or keys that could not be stored, say nothing about the message. */
  async function openWithSecondTry(message: Received): Promise<string> {
    try {
      return await open(message);
    } catch (error) {
      login.checkReceiving();
      if (error instanceof DecryptFailure) throw error;
      appLog.warn('omemo', 'message tried once more', error);
      return open(message);
    }
  }

  return {
    getDecryptFailHint: (jid: BareJid): string | null => hints.get(jid) ?? null,

    /** What the message waits for, where that is known. */
    getDecryptLock: (stanza: XmlElement): MessageLock | undefined => locks.get(stanza),

    /** Whether the message failed because its key was used before; asking clears it. */
    consumeDecryptWasSpent: (stanza: XmlElement): boolean => spent.delete(stanza),

    /** The text, "" when there is nothing new to read, or null when nothing could be opened. */
    async decryptMessage(stanza: XmlElement, options: DecryptOptions): Promise<string | null> {
      const { historyReplay = false, stamp } = options;
      const element = encryptedElement(stanza);
      const envelope = element && readEnvelope(element);
      if (!envelope) return null;
      const trace = omemoTraceId(stanza);
      beginProcess(trace, 'Расшифровка сообщения (OMEMO)');
      const device = `устройство отправителя ${envelope.senderDevice}`;
      noteProcessStep(trace, 'info', 'Сообщение зашифровано OMEMO', device);
      const sender =
        stanza.attrs.type === 'groupchat'
          ? held.realSenderJid(stanza)
          : bareJid(stanza.attrs.from ?? login.account);
      if (!sender) {
        held.holdMucStanza(stanza);
        return null;
      }
      try {
        const text = await openWithSecondTry(receive(stanza, envelope, sender, options));
        hints.delete(sender);
        finishProcess(trace, true);
        return text;
      } catch (error) {
        login.checkReceiving();
        if (error instanceof RepeatedMessage) {
          appLog.warn('omemo', 'old message said again, left out', { sender, trace });
          finishProcess(trace, false);
          return '';
        }
        const { hint, isSpent, lock } =
          error instanceof DecryptFailure ? error : withoutKeys(error);
        hints.set(sender, hint);
        if (isSpent) spent.add(stanza);
        if (lock) locks.set(stanza, lock);
        if (lock === 'new_device') lists.showSenderDevice(sender, envelope.senderDevice);
        const sentAt = stamp && new Date(stamp).toISOString();
        appLog.warn('omemo', 'message not opened', { sender, hint, sentAt, historyReplay });
        noteProcessStep(trace, 'error', 'Расшифровать не вышло', hint);
        finishProcess(trace, false);
        return null;
      }
    },
  };
}
