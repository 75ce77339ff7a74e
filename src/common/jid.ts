import { DEFAULT_CHAT_DOMAIN } from './build';

/** The form in which accounts and rooms are compared; only `bareJid` makes it. */
export type BareJid = string & { readonly brand: 'BareJid' };

/** The part of a JID before "/", in lower case. */
export function bareJid(jid: string): BareJid {
  const slash = jid.indexOf('/');
  return (slash < 0 ? jid : jid.slice(0, slash)).toLowerCase() as BareJid;
}

/** The domain of a JID in lower case. */
export function jidDomain(jid: string): string {
  const bare = bareJid(jid);
  return bare.slice(bare.indexOf('@') + 1);
}

/** The part before "@", or "" for a JID that is only a domain. */
export function jidLocal(jid: string): string {
  const bare = bareJid(jid);
  return bare.slice(0, Math.max(0, bare.indexOf('@')));
}

/** The part after "/", as written; a room occupant's nick. "" when there is none. */
export function jidResource(jid: string): string {
  const slash = jid.indexOf('/');
  return slash < 0 ? '' : jid.slice(slash + 1);
}

/** A part of an address that looks like what it is: in Latin letters, or in Russian ones unlike them. */
const READABLE = /^(?:[!-~]*|(?=.*[бвгджзийклмнптфцчшщъыьэюяё])[а-яё\d_-]+)$/i;

/**
 * An address, or its beginning, as people see it. Letters of other alphabets make one that looks like
 * a relative's, so those are spelt as servers do it.
 */
export function readableJid(jid: string): string {
  return jid.replace(/[^@.]+/g, (part) => {
    if (READABLE.test(part)) return part;
    const host = `http://${part}`;
    return URL.canParse(host) ? new URL(host).hostname : encodeURIComponent(part);
  });
}

/** The address of a remembered account. */
export function savedAccountJid({ user, domain }: { user: string; domain: string }): string {
  return user.includes('@') ? user : `${user}@${domain || DEFAULT_CHAT_DOMAIN}`;
}
