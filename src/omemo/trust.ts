import { base64ToBytes, bytesToBase64, bytesToHex, hexToBytes } from '../common/bytes';
import { type BareJid, bareJid } from '../common/jid';
import { KEY_TYPE } from '../common/omemo-snapshot';
import { ownValue } from '../common/record';
import { Failure } from '../platform/failure';
import { appLog } from '../platform/log';
import { useSettings } from '../platform/settings';

export type TrustLevel = 'blind' | 'verified' | 'untrusted' | 'undecided';
type StoredLevel = Exclude<TrustLevel, 'undecided'>;

export interface TrustDecision {
  level: TrustLevel;
  allowEncrypt: boolean;
  allowDecrypt: boolean;
  /** Present when the device is kept out until the user has compared its fingerprint. */
  reason?: 'identity_changed' | 'new_device' | 'sent_away';
}

/**
 * Trust by device, in the settings: "<jid>:<device>" before a key of the device was seen, then
 * "<jid>:<device>:fp:<fingerprint>", which pins that key. "roster:<jid>:<device>" marks the devices
 * that a contact had when this client met them; "untrusted" there, one that is none of them any more. If the
 * first entry of such a device is "untrusted", too, its owner has sent it away. A bare device id is an old entry.
 */
type DeviceTrustMap = Readonly<Record<string, StoredLevel>>;

const BASELINE_PREFIX = 'roster:';
/** Marks that somebody's first devices are known, also where none of them counts as one any more. */
const NO_DEVICE = 0;
/** Marks whom a moved file calls first devices, until their owner's list tells which of them there are. */
const NAMED = 'verified';

export const TRUST_UI: Readonly<Record<TrustLevel, { label: string; className: string }>> = {
  blind: { label: 'Слепое доверие', className: 'omemo-trust blind' },
  verified: { label: 'Проверено', className: 'omemo-trust verified' },
  untrusted: { label: 'Не доверено', className: 'omemo-trust untrusted' },
  undecided: { label: 'Не проверено', className: 'omemo-trust unknown' },
};

export const IF_STOLEN =
  'Если его украли, попросите того, кто выдал вам логин, ещё и о новом пароле: иначе вор увидит, кто и когда вам пишет.';

/** Several accounts can share the settings, and one's contacts look like strangers to the other. */
const MAX_UNUSED = 200;

/** Where a device keeps whom it trusts. */
interface TrustMemory {
  read(): DeviceTrustMap;
  /** With `isRefusal` it has to outlive a crash in the next moment: else the device would be trusted again. */
  write(map: DeviceTrustMap, isRefusal?: boolean): void;
  /** Whether the first devices of a contact are trusted unseen. */
  isBlind(): boolean;
}

export type DeviceTrust = ReturnType<typeof createDeviceTrust>;

export function createDeviceTrust(memory: TrustMemory) {
  /** By trust key: the key that the device has shown since the client started. */
  const seenFingerprints = new Map<string, string>();
  /** By trust key: when its owner has sent a device away, where that was heard since the client started. */
  const awaySince = new Map<string, number>();

  function resolveDeviceTrust(
    jid: BareJid,
    deviceId: number,
    { recordUnknown = true } = {},
  ): TrustDecision {
    const map = memory.read();
    if (hasChangedIdentity(map, jid, deviceId)) return keptOut('identity_changed');
    if (isSentAway(map, jid, deviceId)) return keptOut('sent_away');
    if (isNewDevice(map, jid, deviceId)) return keptOut('new_device');
    const stored = storedDeviceTrust(jid, deviceId);
    if (stored) {
      return { level: stored, allowEncrypt: stored !== 'untrusted', allowDecrypt: true };
    }
    if (!memory.isBlind()) return { level: 'undecided', allowEncrypt: false, allowDecrypt: true };
    if (recordUnknown) setDeviceTrust(jid, deviceId, 'blind');
    return { level: 'blind', allowEncrypt: true, allowDecrypt: true };
  }

  function canEncryptToDevice(jid: BareJid, deviceId: number): boolean {
    return resolveDeviceTrust(jid, deviceId).allowEncrypt;
  }

  function storedDeviceTrust(jid: BareJid, deviceId: number): StoredLevel | null {
    const map = memory.read();
    const key = trustKey(jid, deviceId);
    const pin = pinnedFingerprint(map, key);
    if (pin) {
      if (hasChangedIdentity(map, jid, deviceId)) return 'untrusted';
      return levelAt(map, pinnedKey(key, pin));
    }
    if (isNewDevice(map, jid, deviceId)) return 'untrusted';
    return levelAt(map, key) ?? levelAt(map, String(deviceId));
  }

  /** Keeps the user's choice. Fails where it would trust an unknown key. */
  function setDeviceTrust(jid: BareJid, deviceId: number, level: StoredLevel): void {
    const map = memory.read();
    const key = trustKey(jid, deviceId);
    const pin = pinnedFingerprint(map, key);
    const fingerprint = seenFingerprints.get(key) ?? pin;
    if (level !== 'untrusted' && hasChangedIdentity(map, jid, deviceId)) {
      throw new Failure('device_key_to_confirm');
    }
    if (level === 'verified' && !fingerprint) {
      throw new Failure('device_key_unseen');
    }
    const known = pin ?? fingerprint;
    const wasAway = levelAt(map, baselineKey(jid, deviceId)) === 'untrusted';
    write(withoutUnpinned(map, jid, deviceId), {
      ...(level === 'verified' && wasAway && silenced(map, jid)),
      [known ? pinnedKey(key, known) : key]: level,
      ...(level === 'verified' && { [baselineKey(jid, deviceId)]: 'blind' }),
    });
    appLog.info('omemo', 'trust set', { jid, deviceId, level });
  }

  /** The key that a device is known by, in base64; undefined while it has shown none. */
  function pinnedIdentity(jid: BareJid, deviceId: number): string | undefined {
    const pin = pinnedFingerprint(memory.read(), trustKey(jid, deviceId));
    return pin && bytesToBase64(hexToBytes(pin));
  }

  /** Notes the key that a device shows. False when it isn't the one it had before. */
  function pinPeerIdentity(jid: BareJid, deviceId: number, identityKeyB64: string): boolean {
    const fingerprint = identityFingerprintHex(identityKeyB64);
    if (!fingerprint) return false;
    const map = memory.read();
    const key = trustKey(jid, deviceId);
    seenFingerprints.set(key, fingerprint);

    const pin = pinnedFingerprint(map, key);
    if (pin === fingerprint) return true;
    if (pin) {
      if (levelAt(map, pinnedKey(key, pin)) !== 'untrusted') {
        write(map, { [pinnedKey(key, pin)]: 'untrusted' });
      }
      appLog.warn('omemo', 'device identity changed - encryption blocked', { jid, deviceId });
      return false;
    }
    const before = levelAt(map, key) ?? levelAt(map, String(deviceId));
    const isRefused =
      before === 'untrusted' || isNewDevice(map, jid, deviceId) || !memory.isBlind();
    write(withoutUnpinned(map, jid, deviceId), {
      [pinnedKey(key, fingerprint)]: isRefused ? 'untrusted' : 'blind',
      ...(isSentAway(map, jid, deviceId) && { [key]: 'untrusted' }),
    });
    return true;
  }

  /** Remembers, once for each contact, which devices it had; later ones have to be verified. */
  function recordRosterBaseline(jid: BareJid, deviceIds: readonly number[]): void {
    const map = memory.read();
    const known = deviceIds.filter((id) => Number.isSafeInteger(id) && id > 0);
    if (known.length === 0 || hasBaseline(map, jid)) return;
    // A refusal may come from another computer, and says nothing about whom this one has met.
    const pinned = pinnedDevices(map, jid);
    const hasMet = pinned.some((id) => storedDeviceTrust(jid, id) !== 'untrusted');
    const isFirst = (id: number) => !isNewDevice(map, jid, id);
    const first = (hasMet ? pinned : known).filter(isFirst);
    const baseline = first.length > 0 ? first : [NO_DEVICE];
    // From now on whoever is none of these waits for a comparison without being marked.
    const marked = Object.keys(map).filter((key) => key.startsWith(baselineKey(jid, '')));
    write(
      withoutKeys(map, marked),
      Object.fromEntries(baseline.map((id) => [baselineKey(jid, id), 'blind'])),
    );
  }

  /** Its owner has taken a device off the list. Should it come back, nobody asks the user to let it in. */
  function sendDeviceAway(jid: BareJid, deviceId: number, at = 0): void {
    const key = trustKey(jid, deviceId);
    // Another stolen device may have said so first, to have this one read for longer.
    const before = isSentAway(memory.read(), jid, deviceId) ? (awaySince.get(key) ?? 0) : at;
    awaySince.set(key, Math.min(at, before));
    const away = { ...keptAway(jid, deviceId), [key]: 'untrusted' as const };
    write(memory.read(), away);
  }

  /** Should a device come back that was taken off the list with all others, it is a new one. */
  function treatAsNew(jid: BareJid, deviceId: number): void {
    write(memory.read(), keptAway(jid, deviceId));
  }

  /**
   * Whether a device was trusted until its owner's other one has sent it away. That one may be the thief's,
   * so this one may still say the same of it.
   */
  function maySendAway(jid: BareJid, deviceId: number): boolean {
    return isSentAway(memory.read(), jid, deviceId) && wasLetIn(jid, deviceId);
  }

  /** Whoever was away then reads what a device had written before, and only then. */
  function wasSentAwayAfter(sentAt: number, jid: BareJid, deviceId: number): boolean {
    return sentAt < (awaySince.get(trustKey(jid, deviceId)) ?? 0) && maySendAway(jid, deviceId);
  }

  /** Whether the user trusts the device, or did until it was taken off its owner's list. */
  function wasLetIn(jid: BareJid, deviceId: number): boolean {
    return isLetIn(memory.read(), trustKey(jid, deviceId));
  }

  /** The user has found out which device is its owner's: those that are still away have no more say. */
  function silenced(map: DeviceTrustMap, jid: BareJid): Record<string, StoredLevel> {
    const away = pinnedDevices(map, jid).filter((id) => maySendAway(jid, id));
    return Object.fromEntries(
      away.map((id) => {
        const key = trustKey(jid, id);
        return [pinnedKey(key, pinnedFingerprint(map, key) ?? ''), 'untrusted'];
      }),
    );
  }

  function keptAway(jid: BareJid, deviceId: number): Record<string, StoredLevel> {
    return { [baselineKey(jid, deviceId)]: 'untrusted', [baselineKey(jid, NO_DEVICE)]: 'blind' };
  }

  /**
   * A device has none of the published keys by which the others are known. Whoever shows some in its name
   * later is none of the first ones: the server could.
   */
  function noteKeyless(jid: BareJid, deviceId: number): void {
    const map = memory.read();
    const known = pinnedDevices(map, jid);
    const isOut = isNewDevice(map, jid, deviceId) || isRefusedUnseen(map, jid, deviceId);
    if (known.length === 0 || known.includes(deviceId) || isOut) return;
    write(map, keptAway(jid, deviceId));
  }

  /** Whether there is nothing of a device yet that the user could compare. */
  function isKeyless(jid: BareJid, deviceId: number): boolean {
    const map = memory.read();
    const isAway = levelAt(map, baselineKey(jid, deviceId)) === 'untrusted';
    const isSeen = pinnedFingerprint(map, trustKey(jid, deviceId)) !== undefined;
    // Before its owner's list was heard only a moved file can have marked it, and that means a refusal.
    const isMet = hasBaseline(map, jid);
    return isAway && isMet && !isSeen && !isRefusedUnseen(map, jid, deviceId);
  }

  /**
   * The entries by which another computer keeps out whom the user has refused here, and has those
   * compared that wait for it. Of some that wait only the owner's list tells. Who has nothing to compare is
   * left out: that computer finds it out by itself, and would ask for a comparison in vain.
   */
  function refusals(
    isKnown: (jid: BareJid) => boolean,
    published: readonly [owner: BareJid, deviceId: number][],
  ): string[] {
    const map = memory.read();
    const waiting = published
      .filter(([jid, id]) => isKnown(jid) && isNewDevice(map, jid, id) && !isKeyless(jid, id))
      .map(([jid, id]) => baselineKey(jid, id));
    const refused = Object.keys(map).flatMap((key) => {
      const jid = ownerOf(key);
      const deviceId = deviceOf(key);
      if (levelAt(map, key) !== 'untrusted' || !isKnown(jid) || isKeyless(jid, deviceId)) return [];
      if (!isNewDevice(map, jid, deviceId)) return [key];
      const isAway = isSentAway(map, jid, deviceId);
      return [baselineKey(jid, deviceId), ...(isAway ? [trustKey(jid, deviceId)] : [])];
    });
    return [...new Set([...refused, ...waiting])];
  }

  /**
   * Takes over what `refusals` has given. What has been compared here counts more, and so does a device
   * that was let in with its key. Of others only the list is known: the server sends it before the user
   * has chosen the file.
   */
  function refuse(keys: readonly string[]): void {
    const map = memory.read();
    const news = keys.filter((key) => {
      if (!ownerOf(key)) return false;
      if (!key.startsWith(BASELINE_PREFIX)) return levelAt(map, key) !== 'verified';
      return !isLetIn(map, key.slice(BASELINE_PREFIX.length));
    });
    const isMet = (key: string) =>
      key.startsWith(BASELINE_PREFIX) && hasBaseline(map, ownerOf(key));
    const waiting = news.filter(isMet);
    const refused = news.filter((key) => !isMet(key));
    if (news.length === 0) return;
    write(withoutKeys(map, waiting), {
      ...Object.fromEntries(refused.map((key) => [key, 'untrusted'])),
      ...Object.fromEntries(waiting.map((key) => [baselineKey(ownerOf(key), NO_DEVICE), 'blind'])),
    });
  }

  /**
   * The entries by which another computer knows who was there before a stranger came. Who has nothing to
   * compare is among them, so that nobody is asked about it there, and so is this very device.
   */
  function firstDevices(
    isKnown: (jid: BareJid) => boolean,
    [account, deviceId]: readonly [BareJid, number],
  ): string[] {
    const map = memory.read();
    const first = Object.keys(map).filter((key) => {
      const jid = ownerOf(key);
      if (!key.startsWith(BASELINE_PREFIX) || !isKnown(jid)) return false;
      return levelAt(map, key) !== 'untrusted' || isKeyless(jid, deviceOf(key));
    });
    return hasBaseline(map, account) ? [...first, baselineKey(account, deviceId)] : first;
  }

  /**
   * Takes over what `firstDevices` has given: whoever else its people have waits for a comparison. It lets
   * nobody in who wouldn't be without it, because anybody can make a file.
   */
  function keepToFirst(named: readonly string[]): void {
    const map = memory.read();
    const entries = named.filter((key) => key.startsWith(BASELINE_PREFIX) && ownerOf(key));
    const owners = new Set(entries.map(ownerOf));
    const isUnnamed = (key: string) => owners.has(ownerOf(key)) && !entries.includes(key);
    const isFirst = (key: string) =>
      key.startsWith(BASELINE_PREFIX) && levelAt(map, key) === 'blind';
    refuse(Object.keys(map).filter((key) => isFirst(key) && isUnnamed(key)));
    const unmet = entries.filter((key) => !hasBaseline(map, ownerOf(key)) && !levelAt(map, key));
    write(memory.read(), Object.fromEntries(unmet.map((key) => [key, NAMED])));
  }

  /** Whether it is known which devices somebody had at first. */
  function hasRosterBaseline(jid: BareJid): boolean {
    return hasBaseline(memory.read(), jid);
  }

  /**
   * Forgets which devices strangers had at first, when there are too many of them. Who has ever shown
   * a key, or was judged by the user, stays.
   */
  function forgetStrangers(isKnown: (jid: BareJid) => boolean): void {
    const map = memory.read();
    const keys = Object.keys(map);
    const used = new Set(keys.filter((key) => !key.startsWith(BASELINE_PREFIX)).map(ownerOf));
    const unused = [...new Set(keys.map(ownerOf))].filter((jid) => !used.has(jid) && !isKnown(jid));
    const strangers = new Set(unused);
    const kept = Object.entries(map).filter(([key]) => !strangers.has(ownerOf(key)));
    const count = keys.length - kept.length;
    if (count <= MAX_UNUSED) return;
    memory.write(Object.fromEntries(kept));
    appLog.info('omemo', 'devices of strangers forgotten', { count });
  }

  function hasChangedIdentity(map: DeviceTrustMap, jid: BareJid, deviceId: number): boolean {
    const key = trustKey(jid, deviceId);
    const pin = pinnedFingerprint(map, key);
    const seen = seenFingerprints.get(key);
    return pin !== undefined && seen !== undefined && seen !== pin;
  }

  function write(map: DeviceTrustMap, changes: Record<string, StoredLevel>): void {
    memory.write({ ...map, ...changes }, Object.values(changes).includes('untrusted'));
  }

  return {
    resolveDeviceTrust,
    canEncryptToDevice,
    storedDeviceTrust,
    setDeviceTrust,
    pinnedIdentity,
    pinPeerIdentity,
    recordRosterBaseline,
    sendDeviceAway,
    treatAsNew,
    maySendAway,
    wasSentAwayAfter,
    wasLetIn,
    noteKeyless,
    isKeyless,
    refusals,
    refuse,
    firstDevices,
    keepToFirst,
    hasRosterBaseline,
    forgetStrangers,
  };
}

/** The trust of this device. */
export const deviceTrust = createDeviceTrust({
  read: () => useSettings.getState().omemoDeviceTrust as DeviceTrustMap,
  write(omemoDeviceTrust, isRefusal) {
    useSettings.getState().patch({ omemoDeviceTrust });
    if (isRefusal) void useSettings.flush();
  },
  isBlind: () => useSettings.getState().omemoBlindTrust !== false,
});

export const {
  resolveDeviceTrust,
  canEncryptToDevice,
  setDeviceTrust,
  pinPeerIdentity,
  recordRosterBaseline,
} = deviceTrust;

/** What a trust button offers next. */
export function cycleTrustLevel(level: TrustLevel): StoredLevel {
  if (level === 'verified') return 'untrusted';
  return level === 'untrusted' ? 'blind' : 'verified';
}

function trustKey(jid: BareJid, deviceId: number): string {
  return `${jid}:${deviceId}`;
}

function isNewDevice(map: DeviceTrustMap, jid: BareJid, deviceId: number): boolean {
  const known = levelAt(map, baselineKey(jid, deviceId));
  if (known === null) return hasBaseline(map, jid) || hasBaseline(map, jid, NAMED);
  return known === 'untrusted' || (known === NAMED && hasBaseline(map, jid));
}

/** Whether the key that a device is known by was trusted, by its trust key. */
function isLetIn(map: DeviceTrustMap, device: string): boolean {
  const pin = pinnedFingerprint(map, device);
  return pin !== undefined && levelAt(map, pinnedKey(device, pin)) !== 'untrusted';
}

function isSentAway(map: DeviceTrustMap, jid: BareJid, deviceId: number): boolean {
  return isNewDevice(map, jid, deviceId) && isRefusedUnseen(map, jid, deviceId);
}

function isRefusedUnseen(map: DeviceTrustMap, jid: BareJid, deviceId: number): boolean {
  return levelAt(map, trustKey(jid, deviceId)) === 'untrusted';
}

/** The settings come from a file, where anything may stand; only a known level counts. */
function levelAt(map: DeviceTrustMap, key: string): StoredLevel | null {
  const level = ownValue(map, key);
  return level === 'blind' || level === 'verified' || level === 'untrusted' ? level : null;
}

function keptOut(reason: TrustDecision['reason']): TrustDecision {
  return { level: 'untrusted', allowEncrypt: false, allowDecrypt: false, reason };
}

function hasBaseline(map: DeviceTrustMap, jid: BareJid, mark: StoredLevel = 'blind'): boolean {
  const start = baselineKey(jid, '');
  return Object.keys(map).some((key) => key.startsWith(start) && levelAt(map, key) === mark);
}

function pinnedFingerprint(map: DeviceTrustMap, key: string): string | undefined {
  const prefix = pinnedKey(key, '');
  return Object.keys(map)
    .find((other) => other.startsWith(prefix))
    ?.slice(prefix.length);
}

function pinnedDevices(map: DeviceTrustMap, jid: BareJid): number[] {
  const prefix = `${jid}:`;
  const ids = Object.keys(map)
    .filter((key) => key.startsWith(prefix) && key.includes(':fp:'))
    .map((key) => Number.parseInt(key.slice(prefix.length), 10));
  return [...new Set(ids)];
}

function pinnedKey(key: string, fingerprint: string): string {
  return `${key}:fp:${fingerprint}`;
}

/** Whose device a key of the map is about; "" in an old one. */
function ownerOf(key: string): BareJid {
  return bareJid(/^(?:roster:)?(.+@.+?):\d+(?::fp:|$)/.exec(key)?.[1] ?? '');
}

function deviceOf(key: string): number {
  return Number(/:(\d+)(?::fp:|$)/.exec(key)?.[1]);
}

function baselineKey(jid: BareJid, deviceId: number | ''): string {
  return `${BASELINE_PREFIX}${jid}:${deviceId}`;
}

/** The 32 key bytes in hexadecimal, or null for text that is no key. */
function identityFingerprintHex(identityKeyB64: string): string | null {
  try {
    const key = base64ToBytes(identityKeyB64.replace(/\s/g, ''));
    const core = key.length === 33 && key[0] === KEY_TYPE ? key.subarray(1) : key;
    return core.length === 32 ? bytesToHex(core) : null;
  } catch {
    return null;
  }
}

function withoutKeys(map: DeviceTrustMap, keys: readonly string[]): DeviceTrustMap {
  return Object.fromEntries(Object.entries(map).filter(([key]) => !keys.includes(key)));
}

function withoutUnpinned(map: DeviceTrustMap, jid: BareJid, deviceId: number): DeviceTrustMap {
  const { [trustKey(jid, deviceId)]: _unpinned, [String(deviceId)]: _old, ...others } = map;
  return others;
}
