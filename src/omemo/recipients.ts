import { addressName } from '../chats/chat-names';
import type { BareJid } from '../common/jid';
import type { FailureCode } from '../platform/failure';
import { appLog } from '../platform/log';
import type { DeviceLists } from './device-lists';
import { EncryptRefusal } from './encrypt-refusal';
import type { Login, OperationGuard, Surroundings } from './login';
import { unapprovedRoomMembers } from './room-recipients';
import type { Sessions } from './sessions';

/** Whom a message is for. */
export interface Addressee {
  /** The peer's or the room's. */
  jid: BareJid;
  isGroup: boolean;
  /** The people besides the own account who have to be able to read it. */
  people: readonly BareJid[];
}

export interface Device {
  jid: BareJid;
  deviceId: number;
}

export type Recipients = ReturnType<typeof createRecipients>;

/** Decides which devices get the key of a message. */
export function createRecipients(
  login: Login,
  { trust }: Pick<Surroundings, 'trust'>,
  { lists, sessions }: { lists: DeviceLists; sessions: Sessions },
) {
  function checkApproval({ jid, isGroup, people }: Addressee, code: FailureCode): void {
    if (isGroup && unapprovedRoomMembers(login.account, jid, people).length > 0) {
      throw new EncryptRefusal('no_trusted', code);
    }
  }

  const isThisDevice = ({ jid, deviceId }: Device) =>
    jid === login.account && deviceId === login.deviceId;

  /** The people's trusted devices. Who has published none can read nothing. */
  async function devicesOfPeople({ isGroup, people }: Addressee): Promise<Device[]> {
    const published = await Promise.all(
      people.map(async (jid) => {
        const { ids, isRead } = await lists.fetchDeviceList(jid, { certain: isGroup });
        if (isGroup && !isRead) {
          throw new EncryptRefusal('no_devices', 'member_devices_unread', jid);
        }
        return ids.map((deviceId) => ({ jid, deviceId }));
      }),
    );
    return published.flat();
  }

  function trustedOf(devices: readonly Device[]): Device[] {
    return devices.filter((device) => {
      const isTrusted = trust.canEncryptToDevice(device.jid, device.deviceId);
      if (!isTrusted) appLog.info('omemo', 'skip untrusted/undecided device', device);
      return isTrusted;
    });
  }

  async function withSession(devices: readonly Device[]): Promise<Device[]> {
    const haveSessions = await Promise.all(
      devices.map(({ jid, deviceId }) => sessions.ensureSession(jid, deviceId)),
    );
    return devices.filter((_, index) => haveSessions[index]);
  }

  return {
    /**
     * The devices that get the message, each with a session: those of the people, the account's
     * others, and this one, so that it can read its own messages in the archive.
     */
    async choose(addressee: Addressee, guard: OperationGuard): Promise<Device[]> {
      const { account, deviceId } = login;
      const { jid, isGroup, people } = addressee;
      const isSelf = !isGroup && jid === account;
      checkApproval(addressee, 'members_to_approve');
      const [published, own] = await Promise.all([
        devicesOfPeople(addressee),
        lists.fetchDeviceList(account),
      ]);
      guard.check();
      if (!isSelf && published.length === 0) {
        throw new EncryptRefusal(
          'no_devices',
          isGroup ? 'group_without_devices' : 'person_without_devices',
        );
      }
      const trusted = trustedOf(published);
      if (!isSelf && trusted.length === 0)
        throw new EncryptRefusal('no_trusted', 'no_trusted_devices');
      const ownOthers = own.ids
        .filter((id) => id !== deviceId)
        .map((id) => ({ jid: account, deviceId: id }));
      const thisDevice = deviceId === null ? [] : [{ jid: account, deviceId }];

      const chosen = [...trusted, ...trustedOf(ownOthers), ...thisDevice];
      const ready = await withSession(chosen);
      guard.check();
      if (isGroup && !reachesAll(people, ready)) {
        // One of them can hold up all others, who have to know whom to ask. The log knows no names.
        const missing = people
          .filter((person) => !reachesAll([person], ready))
          .map((person) => addressName(person, account));
        throw new EncryptRefusal(
          'no_session',
          'no_session_for_all',
          `Ждём: ${missing.join(', ')}. `,
        );
      }
      if (isSelf && ready.length === 0) throw new EncryptRefusal('no_session', 'no_own_session');
      if (!isSelf && !reachesSome(people, ready)) {
        const reasons = sessions.errorsOf(trusted).map((reason) => reason.replace(/\.$/, ''));
        const cause = reasons.length > 0 ? `Причина: ${reasons.slice(0, 3).join('; ')}. ` : '';
        throw new EncryptRefusal('no_session', 'no_session', cause);
      }
      return ready;
    },

    /** While a message was encrypted, the user may have locked somebody out of it. */
    recheck(addressee: Addressee, devices: readonly Device[]): void {
      checkApproval(addressee, 'members_changed');
      const isTrusted = ({ jid, deviceId }: Device) =>
        trust.resolveDeviceTrust(jid, deviceId, { recordUnknown: false }).allowEncrypt;
      if (devices.every((device) => isThisDevice(device) || isTrusted(device))) return;
      throw new EncryptRefusal('no_trusted', 'trust_changed');
    },
  };
}

export function reachesAll(people: readonly string[], devices: readonly Device[]): boolean {
  return people.every((person) => devices.some(({ jid }) => jid === person));
}

export function reachesSome(people: readonly string[], devices: readonly Device[]): boolean {
  return people.some((person) => devices.some(({ jid }) => jid === person));
}
