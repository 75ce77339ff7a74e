import { findContact, isOwnPerson } from '../chats/contact-list';
import type { XmlElement } from '../chats/stanza';
import { useSession } from '../chats/store';
import type { MessageLock } from '../chats/types';
import { mayHearOfUser } from '../chats/unanswered';
import { type BareJid, bareJid } from '../common/jid';
import { errorText, Failure } from '../platform/failure';
import { appLog } from '../platform/log';
import { sessionGuard } from '../session/guard';
import { getLocalJid, getXmpp } from '../session/runtime';
import { useAppStatus } from '../session/status/store';
import { closeBackupGate } from './backup-gate';
import { createBundles } from './bundles';
import { createDecryption } from './decryption';
import { createDeviceListing, type DeviceEntry } from './device-listing';
import { createDeviceLists } from './device-lists';
import { showPublishedDevices } from './devices-to-check';
import { createDiagnosis } from './diagnosis';
import { type EncryptFailReason, EncryptRefusal } from './encrypt-refusal';
import { createEncryption } from './encryption';
import { createHeldMessages } from './held-messages';
import { KeyTrouble } from './key-trouble';
import { createLogin, type Login, type Surroundings } from './login';
import type { DecryptOptions, EncryptOptions } from './message-encryption';
import { createOlderKeys } from './older-keys';
import { createPeerPins } from './peer-pins';
import { createPublication } from './publication';
import { readDeviceListEvent } from './published-keys';
import { createRecipients } from './recipients';
import { showRepairPhase } from './repair-phases';
import { createSessionRepair } from './repair-session';
import { createRepairs } from './repairs';
import { readRoomRecipients } from './room-recipients';
import { createSessions } from './sessions';
import { createStartUp } from './start-up';
import { createTransferProofs, type ProvenDevice, type TransferProof } from './transfer-proofs';
import { deviceTrust } from './trust';
import { cryptoWorker } from './worker-client';

/** The one door to encryption for the features above it. */
export function createOmemoManager(surroundings: Surroundings) {
  let current: OmemoAccount | null = null;
  let lastRefusal: EncryptRefusal | null = null;

  function openAccount(jid: string): OmemoAccount {
    const account = bareJid(jid);
    if (current?.login.account === account) return current;
    void forgetLogin();
    current = createAccount(account, surroundings);
    return current;
  }

  /** Drops everything that belongs to the account; resolves when its keys are safe. */
  async function forgetLogin(): Promise<void> {
    if (!current) return;
    const { login, lists, startUp, publication, repairs } = current;
    current = null;
    login.isOver = true;
    startUp.stop();
    publication.stop();
    repairs.stop();
    lists.forget();
    closeBackupGate(login.account);
    await surroundings.keys.resetWorker();
  }

  const isReady = () => current?.startUp.isReady() ?? false;

  return {
    /** Resolves when messages can be encrypted. What fails for now is tried again by itself. */
    init(jid: string): Promise<void> {
      const { lists, startUp, repairs } = openAccount(jid);
      lists.noteNewLine();
      repairs.resume();
      return startUp.start();
    },

    /** Begins again with other keys. */
    reinit: (jid: string): Promise<void> => openAccount(jid).startUp.restart(),

    forgetLogin,
    isReady,
    whenReady: async () => (await current?.startUp.whenReady()) ?? false,
    canEncrypt: isReady,
    getDeviceId: (): number | null => current?.login.deviceId ?? null,

    /** Encryption can't be turned off. Turning it on begins the start-up again. */
    async setEnabled(on: boolean): Promise<{ ok: boolean; message?: string }> {
      if (!on) return { ok: false, message: 'Сквозное шифрование всегда включено.' };
      const jid = current?.login.account ?? getLocalJid();
      try {
        if (jid) await openAccount(jid).startUp.restart();
        return { ok: jid !== null };
      } catch (error) {
        return { ok: false, message: errorText(error) };
      }
    },

    /** This device's id and fingerprint, for people to compare. */
    async getFingerprint(): Promise<{ deviceId: number; fingerprint: string } | null> {
      if (!current) return null;
      try {
        return await surroundings.keys.workerGetFingerprint(current.login.account);
      } catch (error) {
        appLog.warn('omemo', 'getFingerprint failed', error);
        return null;
      }
    },

    /** Shows that a transfer code is this device's. Waits for the keys while they are loaded. */
    async proveTransferCode(content: string): Promise<TransferProof> {
      const account = current;
      if (!account || !(await account.startUp.hasKeys())) throw new Failure('keys_loading');
      return account.transferProofs.prove(content);
    },
    /** The device that has signed it, or null where it was none of the account's. */
    async checkTransferCode(content: string, proof: TransferProof): Promise<ProvenDevice | null> {
      if (!current || !isReady()) throw new Failure('keys_loading');
      return current.transferProofs.check(content, proof);
    },

    async forceAnnounce(): Promise<void> {
      await current?.publication.forceAnnounce();
    },

    /** Looks at what others find of this device, and publishes it again where that is wrong. */
    diagnoseAndFix: async (): Promise<string> =>
      current ? current.diagnoseAndFix() : 'OMEMO не готов – войдите в аккаунт и включите OMEMO.',

    /** The account's other devices. */
    async listOwnDevices(): Promise<DeviceEntry[]> {
      return current ? current.devices.list(current.login.account) : [];
    },
    listContactDevices: async (jid: BareJid): Promise<DeviceEntry[]> =>
      current ? current.devices.list(jid) : [],
    async removeOwnDeviceFromList(deviceId: number): Promise<void> {
      await current?.devices.remove(deviceId);
    },
    /** The ids of the devices that are off the list now. */
    purgeOtherOwnDevices: async (): Promise<number[]> =>
      current ? current.devices.removeOthers() : [],

    /** Takes the messages in which the server tells of changed device lists. */
    handlePubsubEvent(message: XmlElement): boolean {
      const deviceIds = readDeviceListEvent(message);
      if (deviceIds === undefined) return false;
      if (!current || !deviceIds) return true;
      const { login, lists, publication } = current;
      const owner = bareJid(message.attrs.from ?? login.account);
      // Anybody can send such a message, and each device in it would be remembered for good.
      if (owner !== login.account && !surroundings.follows(owner)) return true;
      lists.remember(owner, deviceIds);
      appLog.debug('omemo', 'device list push', { jid: owner, deviceIds });
      if (owner === login.account) void publication.healOwnDeviceList(deviceIds);
      return true;
    },

    /** Of a room's members only those count whom the user lets read there: a room can name anybody. */
    async noteRoomMembers(room: BareJid, members: readonly BareJid[]): Promise<void> {
      const account = current;
      if (!account || !(await account.startUp.hasKeys())) return;
      await account.lists.meetReaders(readersAmong(members, room, account.login));
    },

    /** Somebody has come into a room, or shows themselves there again. */
    noteRoomArrival(room: BareJid, person: BareJid): void {
      if (!current || current.login.deviceId === null) return;
      for (const reader of readersAmong([person], room, current.login)) {
        current.lists.noteArrival(reader);
      }
    },

    /**
     * The children of an encrypted message, or null when nothing may be sent; then `getLastEncryptError`
     * tells why.
     */
    async encryptMessage(
      peer: string,
      plaintext: string,
      { members, messageId }: EncryptOptions = {},
    ): Promise<XmlElement[] | null> {
      lastRefusal = null;
      try {
        if (!current || !isReady()) {
          throw new EncryptRefusal('not_ready', 'keys_not_ready');
        }
        const jid = bareJid(peer);
        const { account } = current.login;
        const readers = [...new Set(members ? members.map(bareJid) : [jid])];
        const people = readers.filter((reader) => reader !== '' && reader !== account);
        const addressee = { jid, isGroup: members !== undefined, people };
        return await current.encryptFor(addressee, plaintext, messageId);
      } catch (error) {
        current?.startUp.noteUnreadable(error);
        lastRefusal = asRefusal(error);
        const { reason, message } = lastRefusal;
        appLog.warn('omemo', 'encrypt refused', { peer, reason, message });
        return null;
      }
    },

    getLastEncryptError: (): string | null => lastRefusal && errorText(lastRefusal),
    getLastEncryptReason: (): EncryptFailReason | null => lastRefusal?.reason ?? null,

    /**
     * The text, "" for a message that only carried keys, or null when nothing could be opened. Waits
     * for the keys while they are loaded: the first messages come before them.
     */
    async decryptMessage(stanza: XmlElement, options: DecryptOptions = {}): Promise<string | null> {
      const account = current;
      if (!account) return null;
      const hasKeys = await account.startUp.hasKeys();
      account.login.checkReceiving();
      return hasKeys ? account.decryption.decryptMessage(stanza, options) : null;
    },

    getDecryptFailHint: (jid: BareJid): string | null =>
      current?.decryption.getDecryptFailHint(jid) ?? null,
    getDecryptLock: (stanza: XmlElement): MessageLock | undefined =>
      current?.decryption.getDecryptLock(stanza),
    consumeDecryptWasSpent: (stanza: XmlElement): boolean =>
      current?.decryption.consumeDecryptWasSpent(stanza) ?? false,

    /** Begins new sessions with all trusted devices of a person. Fails with the reason. */
    async repairPeer(jid: BareJid): Promise<void> {
      if (!current || !isReady()) throw new Failure('keys_not_ready');
      await current.repairs.repairPeer(jid);
    },

    /** After a restore: people go on with the old sessions until they hear of new ones. */
    async renewSessions(people: readonly string[]): Promise<void> {
      await current?.olderKeys.renewSessions(people);
    },

    async retryPendingMucDecrypt(): Promise<void> {
      await current?.held.retryPendingMucDecrypt();
    },
  };
}

export const omemoManager = createOmemoManager({
  keys: cryptoWorker,
  trust: deviceTrust,
  getXmpp,
  sessionGuard,
  resolveMucOccupantJid: (room, nick) => useSession.getState().resolveMucOccupantJid(room, nick),
  follows: (jid) => isOwnPerson(findContact(useSession.getState().contacts, jid)),
  mayHearOfUser,
  showProblem: (text) => useAppStatus.getState().setKeysProblem(text),
  showDevices: showPublishedDevices,
  showRepair: showRepairPhase,
});

type OmemoAccount = ReturnType<typeof createAccount>;

/** The parts of one login. They know each other, and everything they keep ends with it. */
function createAccount(account: BareJid, surroundings: Surroundings) {
  const login = createLogin(account, surroundings);
  const pins = createPeerPins(login, surroundings);
  const lists = createDeviceLists(login, surroundings, pins);
  const bundles = createBundles(surroundings);
  const publication = createPublication(login, surroundings, { lists, bundles });
  const devices = createDeviceListing(login, surroundings, { lists, bundles, publication });
  const transferProofs = createTransferProofs(login, surroundings, devices);
  const diagnoseAndFix = createDiagnosis(login, surroundings, { lists, publication });
  const sessions = createSessions(login, surroundings, bundles);
  const startUp = createStartUp(login, surroundings, { lists, publication, sessions });
  const recipients = createRecipients(login, surroundings, { lists, sessions });
  const held = createHeldMessages(login, surroundings);
  const encryptFor = createEncryption(login, surroundings, { recipients, sessions });
  const repairSession = createSessionRepair(login, surroundings, { sessions, publication });
  const repairs = createRepairs(login, surroundings, { lists, repairSession });
  const olderKeys = createOlderKeys(login, surroundings, { startUp, repairs });
  const decryption = createDecryption(login, surroundings, {
    lists,
    pins,
    held,
    publication,
    startUp,
    repairs,
    olderKeys,
  });
  return {
    diagnoseAndFix,
    login,
    lists,
    publication,
    devices,
    transferProofs,
    startUp,
    held,
    encryptFor,
    repairs,
    olderKeys,
    decryption,
  };
}

function readersAmong(people: readonly BareJid[], room: BareJid, { account }: Login): BareJid[] {
  return readRoomRecipients(account, room).filter((jid) => people.includes(jid));
}

function asRefusal(error: unknown): EncryptRefusal {
  if (error instanceof EncryptRefusal) return error;
  if (error instanceof KeyTrouble) return new EncryptRefusal('error', error.code);
  appLog.error('omemo', 'encryptMessage failed', error);
  return new EncryptRefusal('error', 'not_sealed');
}
