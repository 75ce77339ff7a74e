import { type Account, perAccount, whileLoggedIn } from '../../chats/account';
import { serverNow } from '../../chats/server-clock';
import type { BareJid } from '../../common/jid';
import { createQueues } from '../../common/queues';
import type { MovedRecord } from '../../messaging/plan';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { parseJson, storedText } from '../../platform/stored-text';
import { getXmpp } from '../../session/runtime';
import { findCabin, isCabinPin, readCatalog, withCabin } from './catalog-entries';
import { hasCatalogKey, openCatalog, sealCatalog } from './catalog-seal';
import { fetchServerCopy, storeServerCopy } from './catalog-server';
import { dropNotice } from './invite-notices';
import { keptInvites } from './kept-invites';
import { knownCabins } from './names';
import { type Cabin, NO_CABINS, useCabins } from './state';

const BLOB_KEY = 'orvanta.room.catalogBlob.v2:';

/** A name that a cabin got after its first one. */
export type CabinTitle = Required<Pick<Cabin, 'jid' | 'name' | 'namedAt'>>;

type Change = (cabins: readonly Cabin[]) => readonly Cabin[];

const catalog = perAccount(createCatalog);

whileLoggedIn(() => () => useCabins.setState(NO_CABINS));

/** The account's cabins, as this device knows them. `useCabins` shows them from then on. */
export function loadRoomCatalog(): Promise<readonly Cabin[]> {
  return catalog().load();
}

/** Adds a cabin, or what is new about it: its name, its PIN, or somebody whom the user has asked in. */
export function rememberRoom(
  room: BareJid,
  name: string,
  member?: BareJid,
  pin?: string,
): Promise<void> {
  return catalog().change((cabins) => {
    const known = findCabin(cabins, room);
    const members = [...(known?.members ?? []), ...(member ? [member] : [])];
    const knownPin = isCabinPin(pin) ? pin : known?.pin;
    return withCabin(cabins, {
      ...known,
      jid: room,
      name: name.trim() || known?.name || room,
      members,
      ...(knownPin && { pin: knownPin }),
    });
  });
}

/** The user calls a cabin something else. */
export function renameRoom(room: BareJid, name: string): Promise<void> {
  return catalog().change((cabins) => {
    const { namedAt = 0 } = findCabin(cabins, room) ?? {};
    // The clocks of two devices differ by seconds, and this is the newest name.
    return withNames(cabins, [{ jid: room, name, namedAt: Math.max(serverNow(), namedAt + 1) }]);
  });
}

/** Others have called cabins something else. Only newer names count, and only of cabins on the list. */
export function takeNames(names: readonly CabinTitle[]): Promise<void> {
  return catalog().change((cabins) => withNames(cabins, names));
}

/** The user has left it, or it is gone. Older invitations don't bring it back. */
export function forgetRoom(room: BareJid): Promise<void> {
  keptInvites().outdate(room);
  dropNotice(room);
  return catalog().change((cabins) =>
    findCabin(cabins, room) ? cabins.filter(({ jid }) => jid !== room) : cabins,
  );
}

/** The person is no longer asked in. */
export function forgetMember(room: BareJid, person: BareJid): Promise<void> {
  keptInvites().outdate(room, person);
  return catalog().change((cabins) => {
    const cabin = findCabin(cabins, room);
    if (!cabin?.members.includes(person)) return cabins;
    const members = cabin.members.filter((member) => member !== person);
    return withCabin(cabins, { ...cabin, members });
  });
}

/** Names and PINs for another device, which can't open what this one has sealed. */
export const movedCatalog: MovedRecord = {
  async read() {
    const rooms = await loadRoomCatalog();
    return rooms.length > 0 ? { rooms } : undefined;
  },

  restore: (moved) =>
    catalog().change((cabins) => {
      // What this device knows itself counts more.
      const missing = readCatalog(moved)?.filter(({ jid }) => !findCabin(cabins, jid)) ?? [];
      return missing.length > 0 ? missing.reduce(withCabin, cabins) : cabins;
    }),
};

export async function roomPin(room: BareJid): Promise<string | undefined> {
  return findCabin(await loadRoomCatalog(), room)?.pin;
}

function withNames(cabins: readonly Cabin[], names: readonly CabinTitle[]): readonly Cabin[] {
  const listed = knownCabins();
  return names.reduce((changed, title) => {
    const known = findCabin(changed, title.jid);
    const isNewer = listed.includes(title.jid) && title.namedAt > (known?.namedAt ?? 0);
    return isNewer && title.name.trim()
      ? withCabin(changed, { members: [], ...known, ...title })
      : changed;
  }, cabins);
}

/** Loads, changes and saves one after the other: two changes side by side would lose one. */
function createCatalog({ jid: account, isCurrent, record }: Account) {
  const turns = createQueues();
  const isServerBehind = record('orvanta.room.catalogBehind.v1:', (stored) => stored === true);
  /** What the storage has refused holds until the page ends. */
  let unsaved: string | null = null;
  const newestBlob = () => unsaved ?? storedText.read(BLOB_KEY + account);

  /** null while nobody can tell. */
  async function read(): Promise<readonly Cabin[] | null> {
    const own = await open(newestBlob());
    if (own || !hasCatalogKey(account)) return own ?? [];
    const client = isCurrent() ? getXmpp() : null;
    if (!client) return null;
    try {
      const blob = await fetchServerCopy(client);
      const cabins = await open(blob);
      if (cabins) storedText.write(BLOB_KEY + account, blob);
      return cabins ?? [];
    } catch (error) {
      appLog.info('room', 'каталога этого устройства ещё нет', error);
      return null;
    }
  }

  async function open(blob: string | null): Promise<readonly Cabin[] | null> {
    return blob ? readCatalog(parseJson(await openCatalog(account, blob))) : null;
  }

  async function save(cabins: readonly Cabin[]): Promise<void> {
    const blob = await sealCatalog(account, JSON.stringify({ rooms: cabins }));
    const isKept = storedText.write(BLOB_KEY + account, blob);
    unsaved = isKept ? null : blob;
    isServerBehind.write(true);
    const isOnServer = bringToServer();
    if (isKept) return;
    if (!(await isOnServer)) throw new Failure('cabins_not_saved');
    // The next start would take the older copy for the right one.
    storedText.write(BLOB_KEY + account, null);
  }

  /** Has a queue of its own: nobody waits for a slow server. */
  function bringToServer(): Promise<boolean> {
    return turns.run('server', async () => {
      const client = isCurrent() ? getXmpp() : null;
      const blob = newestBlob();
      if (!client || !blob) return false;
      if (!isServerBehind.read()) return true;
      try {
        await storeServerCopy(client, blob);
      } catch (error) {
        appLog.warn('room', 'catalog server save failed', error);
        return false;
      }
      if (newestBlob() === blob) isServerBehind.write(null);
      appLog.info('room', 'каталог устройства записан шифротекстом');
      return true;
    });
  }

  function show(cabins: readonly Cabin[]): void {
    if (!isCurrent()) return;
    const { cabins: shown, isLoaded } = useCabins.getState();
    const isSame = isLoaded && JSON.stringify(shown) === JSON.stringify(cabins);
    if (!isSame) useCabins.setState({ cabins, isLoaded: true });
  }

  return {
    load: () =>
      turns.run('catalog', async () => {
        const cabins = (await read()) ?? [];
        if (isServerBehind.read()) void bringToServer();
        show(cabins);
        return cabins;
      }),

    change: (change: Change) =>
      turns.run('catalog', async () => {
        const cabins = await read();
        // What is on the server would be lost.
        if (!cabins) throw new Failure('no_line');
        const changed = change(cabins);
        if (changed !== cabins) await save(changed).finally(() => show(changed));
      }),
  };
}
