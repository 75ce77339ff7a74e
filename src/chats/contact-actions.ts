import { type BareJid, bareJid } from '../common/jid';
import { withFields, withoutKey } from '../common/record';
import { runSteps } from '../platform/steps';
import { currentAccount } from './account';
import { findContact, isRoom, mergeContact, orderContacts, updateContact } from './contact-list';
import { conversationKey, messagesIn } from './conversation';
import { canNoReturn, forgotten } from './forgotten';
import { devicesOf, forgetDevices, forgetLiveChat, setDevices } from './live-rooms';
import { mirrorToPrefs } from './mirror';
import { withNewestMessage } from './newest-message';
import { chatsPlan } from './plan';
import type { RemovedContacts } from './removed-contacts';
import type { SessionAccess } from './session-state';
import type { ChatState, Contact } from './types';

// Full JIDs of other XMPP clients, which people rather use for calls than this one.
const PREFERRED_CLIENTS = /snikket|conversations|siskin|monal/i;
const OWN_CLIENT = /ruredazidar/i;

export interface ContactActions {
  /** Merges a list into the chat list; what the session knows about an entry stays. */
  setContacts(contacts: readonly Contact[]): void;
  /** Removes people, never rooms and never the own account. */
  removeContacts(jids: readonly string[]): void;
  /** Removes the people who stood on the roster and no longer do. */
  pruneRoster(rosterJids: readonly string[]): void;
  setContactName(jid: BareJid, name: string): void;
  /** Shows a message on the list unless a later one stands there, which `isLast` says is gone. */
  touchContact(jid: BareJid, preview: string, ts: number, isLast?: boolean): void;
  setResourceOnline(fullJid: string, online: boolean): void;
  /** Forgets who is online: a new session hears it of everybody anew. */
  forgetPresence(): void;
  getBestResource(jid: BareJid): string | null;
  setActive(jid: BareJid | null): void;
  setChatState(jid: BareJid, state?: ChatState | null): void;
  setMamMeta(jid: BareJid, meta: Pick<Contact, 'mamLoaded' | 'mamComplete' | 'mamFirstId'>): void;
  setMamLoading(jid: BareJid, loading: boolean): void;
  setUploadProgress(percent: number | null): void;
  /** Deletes a chat from this device; a room is left as well. */
  removeChatLocal(jid: BareJid): void;
  allowChatBack(jid: BareJid): void;
  addSubRequest(jid: BareJid): void;
  removeSubRequest(jid: BareJid): void;
}

export function contactActions(
  { get, change }: SessionAccess,
  removed: RemovedContacts,
): ContactActions {
  function update(jid: string, fields: (contact: Contact) => Partial<Contact>): void {
    change({ contacts: updateContact(get().contacts, jid, fields) });
  }

  /** Puts a chat back on the list, at its place. */
  function restore(jid: BareJid): void {
    change({ contacts: orderContacts([...get().contacts, removed.restore(jid, {})]) });
  }

  function removeWhere(isGone: (contact: Contact) => boolean): void {
    const { contacts, activeJid } = get();
    const gone = contacts.filter(isGone);
    if (gone.length === 0) return;
    for (const { jid } of gone) forgetLiveChat(jid);
    const active = activeJid && findContact(gone, activeJid);
    change({
      contacts: contacts.filter((contact) => !gone.includes(contact)),
      activeJid: active ? null : activeJid,
    });
  }

  const actions: ContactActions = {
    setContacts(incoming) {
      const { contacts } = get();
      const { isDeletedChat } = forgotten();
      const merged = new Map(contacts.map((contact) => [contact.jid, contact]));
      for (const contact of incoming) {
        const { jid } = contact;
        if (isDeletedChat(jid) && canNoReturn(contact)) {
          // Should the chat come back, it is the one that is known now.
          removed.remember(contact);
          continue;
        }
        removed.forget(jid);
        const existing = merged.get(jid);
        merged.set(jid, existing ? mergeContact(existing, contact) : contact);
      }
      const result = orderContacts([...merged.values()]);
      const isSame =
        result.length === contacts.length && result.every((entry, at) => entry === contacts[at]);
      if (!isSame) change({ contacts: result });
    },

    removeContacts(jids) {
      const named = new Set(jids.map(bareJid));
      named.delete(currentAccount().jid);
      // Someone who left the roster must not come back with a subscription from before.
      for (const jid of named) removed.forget(jid);
      removeWhere((contact) => !isRoom(contact) && named.has(contact.jid));
    },

    pruneRoster(rosterJids) {
      const onRoster = new Set(rosterJids.map(bareJid));
      removed.keepOnly(onRoster);
      const gone = get().contacts.filter(
        (contact) => !isRoom(contact) && contact.subscription && !onRoster.has(contact.jid),
      );
      actions.removeContacts(gone.map((contact) => contact.jid));
    },

    setContactName(jid, name) {
      const trimmed = name.trim();
      if (trimmed) update(jid, () => ({ name: trimmed }));
    },

    touchContact(jid, preview, ts, isLast) {
      if (!findContact(get().contacts, jid) && forgotten().isDeletedChat(jid)) return;
      change({ contacts: withNewestMessage(get(), jid, { preview, ts, isLast }, removed) });
      mirrorToPrefs((prefs) => prefs.touchChat(jid, ts));
    },

    setResourceOnline(fullJid, online) {
      const jid = bareJid(fullJid);
      // Anybody can say that they are there.
      if (!fullJid.includes('/') || !findContact(get().contacts, jid)) return;
      const devices = devicesOf(jid);
      if (devices.includes(fullJid) !== online) {
        const others = devices.filter((device) => device !== fullJid);
        setDevices(jid, online ? orderDevices([...others, fullJid]) : others);
      }
      // Whoever has left writes nothing any more.
      if (devicesOf(jid).length === 0) actions.setChatState(jid, null);
    },

    forgetPresence: forgetDevices,

    getBestResource: (jid) => devicesOf(jid)[0] ?? null,

    setActive(jid) {
      if (jid && forgotten().isDeletedChat(jid)) {
        actions.allowChatBack(jid);
        if (!findContact(get().contacts, jid)) restore(jid);
      }
      change({ activeJid: jid });
    },

    setChatState(jid, state) {
      update(jid, () => ({
        chatState: state ?? undefined,
        chatStateAt: state ? Date.now() : undefined,
      }));
    },

    setMamMeta(jid, meta) {
      if (findContact(get().contacts, jid)) update(jid, () => meta);
      else if (!forgotten().isDeletedChat(jid)) {
        change({ contacts: [...get().contacts, removed.restore(jid, meta)] });
      }
    },

    setMamLoading(jid, loading) {
      change({ mamLoading: withFields(get().mamLoading, { [jid]: loading }) });
    },

    setUploadProgress: (percent) => change({ uploadProgress: percent }),

    removeChatLocal(jid) {
      const { jid: account, contacts, messages, activeJid } = get();
      const contact = findContact(contacts, jid);
      const room = jid;
      if (isRoom(contact)) void runSteps(chatsPlan.roomLeft, room);
      forgetLiveChat(jid);
      const others = contacts.filter((other) => other !== contact);
      if (!account) {
        if (contact) change({ contacts: others });
        return;
      }
      if (contact && canNoReturn(contact)) {
        removed.remember(contact);
        const { lastTs } = contact;
        forgotten().forgetChat(jid, messagesIn(get(), jid), { lastTs, isDeleted: true });
        mirrorToPrefs((prefs) => prefs.setReadState(room, { unread: 0 }));
      }
      void runSteps(chatsPlan.chatEmptied, room);
      change({
        contacts: contact ? others : contacts,
        messages: withoutKey(messages, conversationKey(account, jid)),
        activeJid: activeJid && activeJid === room ? null : activeJid,
      });
    },

    allowChatBack: (jid) => forgotten().allowChatBack(jid),

    addSubRequest(jid) {
      const { subRequests } = get();
      const bare = jid;
      if (bare && !subRequests.includes(bare)) change({ subRequests: [...subRequests, bare] });
    },

    removeSubRequest(jid) {
      const { subRequests } = get();
      const others = subRequests.filter((other) => other !== jid);
      if (others.length < subRequests.length) change({ subRequests: others });
    },
  };
  return actions;
}

/** Other clients first and this one last, so that a call rings where people expect it. */
function orderDevices(devices: readonly string[]): string[] {
  const rank = (jid: string) => (PREFERRED_CLIENTS.test(jid) ? 0 : OWN_CLIENT.test(jid) ? 2 : 1);
  return devices.toSorted((a, b) => rank(a) - rank(b));
}
