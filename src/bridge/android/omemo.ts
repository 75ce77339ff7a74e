import type { Done, OmemoLoadAnswer, OmemoSaveAnswer, PlatformBridge } from '../../common/bridge';
import { hasIdentityAndDevice, type OmemoSnapshot } from '../../common/omemo-snapshot';
import { createQueues } from '../../common/queues';
import { isRecord } from '../../common/record';
import { phonePlugin } from '../mobile';

const LONGEST_ACCOUNT = 3071;
/** What would end the address early, or make a path of it. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what must not be there
const FORBIDDEN = /[\s/\u0000-\u001f\u007f-\u009f]/;
/** Why the phone refuses; the same reasons as on the desktop. */
const NATIVE_CODES = [
  'OMEMO_STORE_INVALID',
  'OMEMO_STORE_RECOVERY_REQUIRED',
  'OMEMO_STORE_REVISION_CONFLICT',
  'OMEMO_STORE_IDENTITY_CHANGED',
];

/** The phone answers one call after the other. */
const queues = createQueues();

/**
 * The key stores that the phone itself keeps. A shell without the plugin offers none of them, and the
 * page keeps the keys as in a browser; a later shell with the plugin takes them over.
 */
export function omemoMembers(): Partial<
  Pick<PlatformBridge, 'omemoLoad' | 'omemoSave' | 'omemoSetAside'>
> {
  if (!phonePlugin('OmemoStore')) return {};
  return {
    omemoLoad: nativeOmemoLoad,
    omemoSave: nativeOmemoSave,
    omemoSetAside: nativeOmemoSetAside,
  };
}

export async function nativeOmemoLoad(accountBare: string): Promise<OmemoLoadAnswer> {
  const account = normalizeOmemoAccount(accountBare);
  const refused = (error: string) => ({ ok: false, snapshot: null, error }) as const;
  return inTurn(async () => {
    if (!account) return refused('OMEMO_INVALID_ACCOUNT');
    const store = phonePlugin('OmemoStore');
    if (!store) return refused('OMEMO_UNAVAILABLE');
    const answer = await store.load({ account });
    if (!isRecord(answer)) return refused('OMEMO_INVALID_RESPONSE');
    const { ok, snapshot } = answer;
    if (ok === false) return { ...refused(codeIn(answer)), ...pathIn(answer) };
    if (ok === true && (snapshot === null || isNativeStoreSnapshot(snapshot))) {
      return { ok, snapshot, ...pathIn(answer) };
    }
    return { ...refused('OMEMO_INVALID_RESPONSE'), ...pathIn(answer) };
  }, refused('OMEMO_NATIVE_LOAD_FAILED'));
}

export async function nativeOmemoSave(
  accountBare: string,
  snapshot: OmemoSnapshot,
): Promise<OmemoSaveAnswer> {
  const account = normalizeOmemoAccount(accountBare);
  // Now, because the caller may go on with the record while this waits.
  const copy = copySnapshot(snapshot);
  return inTurn(async () => {
    if (!account) return refusal('OMEMO_INVALID_ACCOUNT');
    if (!copy) return refusal('OMEMO_INVALID_SNAPSHOT');
    const store = phonePlugin('OmemoStore');
    if (!store) return refusal('OMEMO_UNAVAILABLE');
    const answer = await store.save({ account, snapshot: copy });
    if (!isRecord(answer)) return refusal('OMEMO_INVALID_RESPONSE');
    const { ok, bytes } = answer;
    if (ok === false) return { ...refusal(codeIn(answer)), ...pathIn(answer) };
    if (ok !== true || (bytes !== undefined && !isCount(bytes))) {
      return refusal('OMEMO_INVALID_RESPONSE');
    }
    return { ok, ...pathIn(answer), ...(bytes !== undefined && { bytes }) };
  }, refusal('OMEMO_NATIVE_SAVE_FAILED'));
}

async function nativeOmemoSetAside(accountBare: string): Promise<Done> {
  const account = normalizeOmemoAccount(accountBare);
  return inTurn(async () => {
    if (!account) return refusal('OMEMO_INVALID_ACCOUNT');
    const answer = await phonePlugin('OmemoStore')?.setAside({ account });
    if (!isRecord(answer)) return refusal('OMEMO_INVALID_RESPONSE');
    return answer.ok === true ? { ok: true } : refusal(codeIn(answer));
  }, refusal('OMEMO_NATIVE_SAVE_FAILED'));
}

/** Runs a job after all earlier ones; whatever is thrown in it becomes the failure. */
async function inTurn<Answer>(job: () => Promise<Answer>, failure: Answer): Promise<Answer> {
  return queues.run('store', job).catch(() => failure);
}

function refusal(error: string) {
  return { ok: false, error } as const;
}

/** The name of an account's key store, or "" when the text can't be an address. */
function normalizeOmemoAccount(value: unknown): string {
  const account = typeof value === 'string' ? value.trim().toLowerCase() : '';
  return account.length <= LONGEST_ACCOUNT && !FORBIDDEN.test(account) ? account : '';
}

function isNativeStoreSnapshot(value: unknown): value is OmemoSnapshot {
  return hasIdentityAndDevice(value) && isCount(value.__seq);
}

/** Null for what isn't a key store, or would lose something on the way. */
function copySnapshot(snapshot: unknown): OmemoSnapshot | null {
  if (!isNativeStoreSnapshot(snapshot)) return null;
  try {
    const copy: unknown = JSON.parse(JSON.stringify(snapshot, refuseLoss));
    return isNativeStoreSnapshot(copy) ? copy : null;
  } catch {
    return null;
  }
}

function refuseLoss(_key: string, value: unknown): unknown {
  const isLost = ['undefined', 'function', 'symbol', 'bigint'].includes(typeof value);
  if (isLost || (typeof value === 'number' && !Number.isFinite(value))) throw new Error('not JSON');
  return value;
}

function codeIn({ error }: Record<string, unknown>): string {
  const isKnown = NATIVE_CODES.some((code) => code === error);
  return isKnown ? String(error) : 'OMEMO_NATIVE_ERROR';
}

function pathIn({ path }: Record<string, unknown>) {
  return typeof path === 'string' ? { path } : {};
}

function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}
