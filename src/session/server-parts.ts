import { currentAccount } from '../chats/account';
import { NS } from '../chats/stanza';
import { DEFAULT_CHAT_DOMAIN } from '../platform/build';
import { errorText, Failure, type FailureCode } from '../platform/failure';
import { appLog } from '../platform/log';
import type { XmppClient } from './client';
import { readFeatures } from './disco';
import { getDomain, getXmpp } from './runtime';
import { StanzaRefusal } from './stanza-refusal';

interface PartOfServer {
  /** Who says that it is there. */
  at(domain: string): string;
  feature: string;
  missing: FailureCode;
}

const account = () => currentAccount().jid;
const server = (domain: string) => domain;
const groups = (domain: string) => `groups.${domain}`;
const share = (domain: string) => `share.${domain}`;

/** What the application needs of a server besides a way in. */
const PARTS = {
  archive: { at: account, feature: NS.MAM, missing: 'server_without_archive' },
  keys: { at: account, feature: 'pubsub/pep', missing: 'server_without_pep' },
  carbons: { at: server, feature: NS.CARBONS, missing: 'server_without_carbons' },
  files: { at: share, feature: NS.HTTP_UPLOAD, missing: 'server_without_files' },
  rooms: { at: groups, feature: NS.MUC, missing: 'server_without_rooms' },
  roomArchive: { at: groups, feature: NS.MAM, missing: 'server_without_room_archive' },
} as const satisfies Record<string, PartOfServer>;

export type ServerPart = keyof typeof PARTS;

/** What each connection has been told, by address; null without an answer. */
const told = new WeakMap<XmppClient, Map<string, Promise<readonly string[] | null>>>();

/** What people read where the server lacks this; null when it has it, or when nobody can tell. */
export async function missingPart(part: ServerPart): Promise<Failure | null> {
  const client = getXmpp();
  if (!client) return null;
  const { at, feature, missing } = PARTS[part];
  const address = at(getDomain() ?? DEFAULT_CHAT_DOMAIN);
  const known = told.get(client) ?? new Map<string, Promise<readonly string[] | null>>();
  const answer = known.get(address) ?? ask(client, address);
  told.set(client, known.set(address, answer));
  const features = await answer;
  if (!features) known.delete(address);
  return !features || features.includes(feature) ? null : new Failure(missing);
}

/** All that the server lacks. */
export async function missingParts(): Promise<Failure[]> {
  const { rooms, roomArchive, ...others } = PARTS;
  const names = Object.keys(others) as ServerPart[];
  const ofRooms = async () => (await missingPart('rooms')) ?? missingPart('roomArchive');
  const missing = await Promise.all([...names.map(missingPart), ofRooms()]);
  return missing.filter((failure) => failure !== null);
}

/** Whether this is why nobody can log in at all: the server lacks a way that is known here. */
export function isMissingWayIn(sessionError: string | null): boolean {
  const lacks: readonly FailureCode[] = ['no_mechanism', 'line_not_trusted'];
  return lacks.some((code) => errorText(new Failure(code)) === sessionError);
}

async function ask(client: XmppClient, address: string): Promise<readonly string[] | null> {
  try {
    return await readFeatures(client, address);
  } catch (error) {
    appLog.info('xmpp', 'features not read', { address, error });
    return error instanceof StanzaRefusal && !error.isPassing ? [] : null;
  }
}
