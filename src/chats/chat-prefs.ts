/*
 * Holds what the user has chosen for each chat, the folders and how far chats were read, and keeps
 * it all in one localStorage record. Actions replace parts of the state; a subscription then
 * writes the record at once for a choice and a little later for a mere read state. Several tabs
 * and accounts share that record, so a write first looks at what is stored, and news from another
 * tab is merged into the state. `byJid` and `folders` belong to one account at a time, and those
 * of the others wait in `parked` until `switchAccount` brings them back.
 */
import { create, type StateCreator, type StoreApi } from 'zustand';
import { type BareJid, bareJid } from '../common/jid';
import { isRecord, ownValue, withFields, withoutKey } from '../common/record';
import { createDelayedWrite } from '../platform/delayed-write';
import { appLog } from '../platform/log';
import { followRecord, storedText } from '../platform/stored-text';
import { createUnheardChanges } from '../platform/unheard-changes';
import { whileLoggedIn } from './account';
import {
  isSameChoices,
  type ParkedPrefs,
  prefsOf,
  readParked,
  withOwnPrefs,
} from './account-prefs';
import { changeFolder, newFolder, readFolders, withChat, withoutChat } from './chat-folders';
import { chatDisplayName } from './chat-names';
import { effectivePin, inView, matchesSearch, sortChats } from './chat-order';
import type { ChatFilter, ChatFolder, ChatKind, ChatPrefsEntry, Contact } from './types';
import { forgetWallpaper, saveWallpaper } from './wallpapers';

const STORAGE_KEY = 'ruredazidar-chat-prefs';
const DAMAGED_COPY_KEY = `${STORAGE_KEY}-damaged`;
const READ_STATE_DELAY_MS = 300;
const HOUR_MS = 3_600_000;
const FOR_EVER = -1;
/**
 * One frozen object for all chats without an entry: callers get the same reference every time, and
 * nobody can write into it by mistake.
 */
const NO_PREFS: ChatPrefsEntry = Object.freeze({});

/** The choices for muting a chat; `ms` is a duration, or -1 for ever. */
export const MUTE_OPTIONS = [
  { label: '1 час', ms: HOUR_MS },
  { label: '8 часов', ms: 8 * HOUR_MS },
  { label: '1 день', ms: 24 * HOUR_MS },
  { label: 'Навсегда', ms: FOR_EVER },
] as const;

interface ChatPrefsState {
  byJid: Readonly<Record<string, ChatPrefsEntry>>;
  folders: readonly ChatFolder[];
  /** null: never dismissed; 0: never show again; else hidden until this time. */
  vpnBannerHideUntil: number | null;
  /** Colours picked on this device, by room, "|" and nick; not stored. */
  nickColors: Readonly<Record<string, string>>;
  /** Whose `byJid` and `folders` these are. */
  account: string | null;
  /**
   * What the other accounts of this device have chosen and read, by account.
   */
  parked: ParkedPrefs;
}

/**
 * News about reading; a field that is left out keeps its stored value.
 */
interface ReadState {
  unread?: number;
  readUpToId?: string;
  readUpToTs?: number;
  peerReadUpToTs?: number;
}

export interface ChatPrefsStore extends ChatPrefsState {
  /** Brings back what this account has chosen and read. */
  switchAccount(bareAccount: string): void;
  get(jid: BareJid): ChatPrefsEntry;
  /**
   * A field given as undefined is gone from the stored record, because JSON leaves it out.
   */
  patch(jid: BareJid, fields: Partial<ChatPrefsEntry>): void;
  touchChat(jid: BareJid, ts: number): void;
  setReadState(jid: BareJid, fields: ReadState): void;
  togglePin(jid: BareJid, kind?: ChatKind): void;
  isPinned(jid: BareJid, kind?: ChatKind): boolean;
  /** Mutes until a time, or for ever with 0 or -1; null ends it. */
  setMute(jid: BareJid, until: number | null): void;
  isMuted(jid: BareJid): boolean;
  setNickname(jid: BareJid, name: string): void;
  /** Fails when the picture can't be stored; the chat keeps its old one then. */
  setWallpaper(jid: BareJid, picture: string | null): Promise<void>;
  setArchived(jid: BareJid, archived: boolean): void;
  toggleArchive(jid: BareJid): void;
  isArchived(jid: BareJid): boolean;
  archivedCount(contacts: readonly Contact[]): number;
  displayName(contact: Contact, ownJid?: BareJid | null): string;
  sortContacts(contacts: readonly Contact[], ownJid?: BareJid | null): Contact[];
  filterContacts(
    contacts: readonly Contact[],
    filter: ChatFilter,
    options?: { q?: string; meBare?: BareJid | null },
  ): Contact[];
  /**
   * Returns the id of the new folder, which the other folder actions ask for.
   */
  createFolder(name: string): string;
  renameFolder(id: string, name: string): void;
  deleteFolder(id: string): void;
  addToFolder(id: string, jid: BareJid): void;
  removeFromFolder(id: string, jid: BareJid): void;
  toggleInFolder(id: string, jid: BareJid): void;
  foldersForJid(jid: BareJid): ChatFolder[];
  setNickColorLocal(key: string, colour: string): void;
  /**
   * Takes 'forever' or 'week'; any other text hides the banner for eight hours.
   */
  dismissVpnBanner(duration: string): void;
  vpnBannerVisible(): boolean;
}

/**
 * The preferences as they were stored. What the user chooses is stored at once. How far chats were
 * read changes with every message, and storing that would cost more than the message itself.
 */
export function createChatPrefs() {
  const store = create<ChatPrefsStore>()(chatPrefsStore);
  const writing = createDelayedWrite(write, READ_STATE_DELAY_MS);
  const unheard = createUnheardChanges();
  // True while a record from another tab is being taken over, so that the subscriber doesn't write
  // it straight back. This works because `setState` calls subscribers before it returns.
  let isStored = false;
  // Whether the latest change was a choice and not just a read state; `write` needs to know it.
  let isChoice = false;

  function write(): void {
    const own = store.getState();
    // Read again right before writing, since the state in memory may be behind the record.
    const stored = loadState();
    // Another tab's account may have stored more than this tab has been told of yet.
    const isOthers = own.account && stored.account && stored.account !== own.account;
    // The banner time is common to all accounts. If the record is another account's, a write for
    // read states keeps the stored time: with 7 stored and null here, 7 stays.
    const { vpnBannerHideUntil } = isChoice ? own : stored;
    // In another account's record only this account's part is replaced; otherwise this tab's state
    // becomes the whole record.
    writeState(isOthers ? { ...withOwnPrefs(stored, own), vpnBannerHideUntil } : own);
  }

  store.subscribe((state, previous) => {
    // Nick colours aren't stored, so a change to them must not cause a write.
    if (isStored || state.nickColors !== previous.nickColors) return;
    const isReadState =
      state.byJid !== previous.byJid &&
      state.folders === previous.folders &&
      isSameChoices(state.byJid, previous.byJid);
    isChoice = !isReadState;
    // Choices noted so far belong to the account that is being left and must not be added to the
    // chats of the next one.
    if (state.account !== previous.account) unheard.forget();
    else if (isChoice) unheard.note(choicesOf(previous), choicesOf(state));
    if (isReadState) writing.soon();
    else writing.now();
  });
  followRecord(STORAGE_KEY, () => {
    // The record has no nick colours and `loadState` fills in an empty set, which would wipe the
    // ones picked here.
    const { nickColors: _, ...stored } = loadState();
    isStored = true;
    store.setState(withOwnPrefs(stored, store.getState()));
    isStored = false;
    // The other tab may have written without knowing the latest choices made here. What is missing
    // is added back after `isStored` is off again, so that the subscriber stores it.
    const lost = unheard.addTo(choicesOf(store.getState()));
    if (lost) store.setState(lost);
  });
  // Not awaited, so the store can be used at once; failures are caught inside for each picture.
  void moveOldWallpapers(store);
  return store;
}

const chatPrefsStore: StateCreator<ChatPrefsStore> = (set, get) => {
  const entryOf = (jid: BareJid) => ownValue(get().byJid, jid) ?? NO_PREFS;

  function patch(jid: BareJid, fields: Partial<ChatPrefsEntry>): void {
    const entry = entryOf(jid);
    const changed = withFields(entry, fields);
    // When `withFields` hands back the same entry nothing is set, so there is no write and no
    // redraw. Otherwise both the entry and the map are new objects, which the subscriber needs to
    // notice the change.
    if (changed !== entry) set({ byJid: { ...get().byJid, [jid]: changed } });
  }

  function setFolder(id: string, change: (folder: ChatFolder) => ChatFolder): void {
    const folders = changeFolder(get().folders, id, change);
    if (folders !== get().folders) set({ folders });
  }

  return {
    ...loadState(),

    switchAccount(account) {
      // `prefsOf` gets the whole state, as it needs the parked choices as well as those of the
      // account being left.
      if (account !== get().account) set(prefsOf(account, get()));
    },

    get: entryOf,
    patch,

    touchChat(jid, ts) {
      const { lastTs } = entryOf(jid);
      // The time only moves forward: after 9, a 3 from older history is dropped. A chat without a
      // time takes any finite one.
      if (!jid || !Number.isFinite(ts) || (lastTs !== undefined && ts <= lastTs)) return;
      patch(jid, { lastTs: ts });
    },

    setReadState(jid, { unread, readUpToId, readUpToTs, peerReadUpToTs }) {
      if (!jid) return;
      const entry = entryOf(jid);
      const fields: Partial<ChatPrefsEntry> = {};
      // Compared with undefined because 0 is a real value here: it says that everything was read.
      if (unread !== undefined) fields.unread = unread;
      if (readUpToId) fields.readUpToId = readUpToId;
      // Marks can arrive late or out of order, so an older time never takes a newer one back: 10
      // after 20 leaves 20.
      if (isTime(readUpToTs) && readUpToTs >= (entry.readUpToTs ?? 0)) {
        fields.readUpToTs = readUpToTs;
      }
      if (isTime(peerReadUpToTs) && peerReadUpToTs > (entry.peerReadUpToTs ?? 0)) {
        fields.peerReadUpToTs = peerReadUpToTs;
      }
      // All fields go in together, so subscribers see one change.
      patch(jid, fields);
    },

    togglePin(jid, kind) {
      // Turns round what the user sees, not what is stored: a group without an entry counts as
      // pinned, so the first toggle stores false. The time of pinning serves as rank, and
      // `sortChats` puts the highest first.
      const pinned = !effectivePin(entryOf(jid), kind);
      patch(jid, { pinned, pinOrder: pinned ? Date.now() : undefined });
    },
    isPinned: (jid, kind) => effectivePin(entryOf(jid), kind),

    setMute(jid, until) {
      // Null removes the limit, 0 becomes -1 so that for ever is stored in one form, and any other
      // value is a time in milliseconds.
      patch(jid, { muteUntil: until === null ? undefined : until === 0 ? FOR_EVER : until });
    },
    isMuted(jid) {
      const { muteUntil } = entryOf(jid);
      if (!isTime(muteUntil)) return false;
      // No timer ends a mute; it runs out because each call compares with the clock. An entry that
      // holds 0 still counts as for ever.
      return muteUntil === FOR_EVER || muteUntil === 0 || Date.now() < muteUntil;
    },

    // A blank name removes the nickname, and the chat goes back to its usual name.
    setNickname: (jid, name) => patch(jid, { nickname: name.trim() || undefined }),

    async setWallpaper(jid, picture) {
      // Saved before anything changes, so a failure here leaves the entry and its old picture as
      // they were.
      const wallpaper = picture ? await saveWallpaper(picture) : null;
      // Read after the wait, because the entry may have changed while the picture was being saved.
      const previous = entryOf(jid).wallpaper;
      patch(jid, { wallpaper });
      // Older versions gave all accounts the same picture.
      if (previous && JSON.stringify(get().parked).includes(previous)) return;
      // The new picture is already in place, so a failure to remove the old one is only logged and
      // doesn't fail the action.
      forgetWallpaper(previous).catch((error) => {
        appLog.warn('app', 'old wallpaper not removed', error);
      });
    },

    setArchived: (jid, archived) => patch(jid, { archived: archived || undefined }),
    toggleArchive: (jid) => get().setArchived(jid, !entryOf(jid).archived),
    isArchived: (jid) => Boolean(entryOf(jid).archived),
    archivedCount: (contacts) => contacts.filter(({ jid }) => entryOf(jid).archived).length,

    // Hands over a way to look up nicknames by address, since the name of a room can contain those
    // of its members.
    displayName: (contact, ownJid) =>
      chatDisplayName(contact, ownJid, (jid) => entryOf(jid).nickname),
    sortContacts: (contacts, ownJid) => sortChats(contacts, get().byJid, ownJid),
    filterContacts(contacts, filter, { q = '', meBare } = {}) {
      const { byJid, folders, displayName } = get();
      // Picks by view first, so that only listed chats are sorted; names are worked out only if
      // there is something to search for.
      const listed = contacts.filter((contact) => inView(contact, filter, byJid, folders));
      const sorted = sortChats(listed, byJid, meBare);
      // `matchesSearch` expects the text in this form; one of blanks only counts as no search.
      const query = q.trim().toLowerCase();
      return query
        ? sorted.filter((contact) => matchesSearch(contact, displayName(contact, meBare), query))
        : sorted;
    },

    createFolder(name) {
      const folder = newFolder(get().folders, name);
      set({ folders: [...get().folders, folder] });
      return folder.id;
    },
    renameFolder(id, name) {
      const trimmed = name.trim();
      if (trimmed) setFolder(id, (folder) => withFields(folder, { name: trimmed }));
    },
    deleteFolder(id) {
      const folders = get().folders.filter((folder) => folder.id !== id);
      // An unknown id leaves the list as it is and causes no write. The chats of a deleted folder
      // aren't touched.
      if (folders.length < get().folders.length) set({ folders });
    },
    addToFolder: (id, jid) => setFolder(id, (folder) => withChat(folder, jid)),
    removeFromFolder: (id, jid) => setFolder(id, (folder) => withoutChat(folder, jid)),
    toggleInFolder: (id, jid) =>
      setFolder(id, (folder) =>
        folder.jids.includes(jid) ? withoutChat(folder, jid) : withChat(folder, jid),
      ),
    foldersForJid: (jid) => get().folders.filter(({ jids }) => jids.includes(jid)),

    setNickColorLocal(key, colour) {
      const { nickColors } = get();
      // An empty colour takes the entry away, and the nick has no picked colour any more.
      set({ nickColors: colour ? { ...nickColors, [key]: colour } : withoutKey(nickColors, key) });
    },

    dismissVpnBanner(duration) {
      const hours = duration === 'week' ? 7 * 24 : 8;
      set({ vpnBannerHideUntil: duration === 'forever' ? 0 : Date.now() + hours * HOUR_MS });
    },
    vpnBannerVisible() {
      const until = get().vpnBannerHideUntil;
      // Null shows the banner and 0 hides it for good; a time hides it until the clock gets there.
      return until === null || (until !== 0 && Date.now() >= until);
    },
  };
};

/**
 * The store that the app shares; it reads the record as soon as this module is loaded.
 */
export const useChatPrefs = createChatPrefs();

whileLoggedIn(({ jid }) => useChatPrefs.getState().switchAccount(jid));

function writeState(state: ChatPrefsState): void {
  const { byJid, folders, vpnBannerHideUntil, account, parked } = state;
  // Named one by one, so that the actions and the nick colours stay out of the record.
  const stored = { byJid, folders, vpnBannerHideUntil, account, parked };
  // If storing fails, the choices still hold in memory until the page is closed.
  if (!storedText.write(STORAGE_KEY, JSON.stringify({ state: stored, version: 0 }))) {
    appLog.warn('app', 'chat preferences not stored');
  }
}

function choicesOf({ byJid, folders }: ChatPrefsState) {
  return { byJid, folders };
}

function isTime(value: number | undefined): value is number {
  // Also turns away NaN and values that aren't numbers, which a stored entry may hold since its
  // fields aren't checked on loading.
  return Number.isFinite(value);
}

/**
 * Checks each field by itself, so an unusable one falls back to its default without costing the
 * others.
 */
function loadState(): ChatPrefsState {
  const stored = readStoredState();
  const { vpnBannerHideUntil, account } = stored;
  const own = {
    byJid: isRecord(stored.byJid) ? (stored.byJid as ChatPrefsState['byJid']) : {},
    folders: readFolders(stored.folders),
  };
  return {
    ...own,
    vpnBannerHideUntil: typeof vpnBannerHideUntil === 'number' ? vpnBannerHideUntil : null,
    nickColors: {},
    account: typeof account === 'string' ? account : null,
    parked: readParked(stored, own),
  };
}

function readStoredState(): Record<string, unknown> {
  const text = storedText.read(STORAGE_KEY);
  if (!text) return {};
  try {
    const stored: unknown = JSON.parse(text);
    return isRecord(stored) && isRecord(stored.state) ? stored.state : {};
  } catch {
    // The next change writes over the record, so what is left of it goes aside.
    storedText.write(DAMAGED_COPY_KEY, text);
    // Logs only the length, since the text can contain nicknames and addresses.
    appLog.error('app', 'chat preferences are damaged, kept aside', { length: text.length });
    return {};
  }
}

/** Older versions kept whole pictures in the record; each moves out once. */
async function moveOldWallpapers({ getState }: StoreApi<ChatPrefsStore>): Promise<void> {
  // Goes through the entries as they were at the start, though the state may change during each
  // wait.
  for (const [chat, { wallpaper }] of Object.entries(getState().byJid)) {
    const jid = bareJid(chat);
    if (!wallpaper?.startsWith('data:')) continue;
    try {
      const key = await saveWallpaper(wallpaper);
      const { get, patch } = getState();
      // While the picture was being saved, the user may have picked another or the account may
      // have changed. Then the entry is left alone and the copy just made is removed.
      if (get(jid).wallpaper === wallpaper) patch(jid, { wallpaper: key });
      else await forgetWallpaper(key);
    } catch (error) {
      // The entry keeps its picture, and the next start tries again.
      appLog.warn('app', 'wallpaper stays in the preferences', error);
    }
  }
}
