/** What every command answers; the message is for the user. */
export type RoomsResult = { readonly ok: true } | { readonly ok: false; readonly message: string };

export const DONE: RoomsResult = { ok: true };
export const NOT_ACTIVE = refusal('Runtime Kinvora не активен.');
export const ROLE_TOO_LOW = refusal('Для этого нужна роль повыше: её даёт владелец семьи.');
export const DJ_ONLY = refusal('Плеером управляет только орванта каюты.');

export function refusal(message: string): RoomsResult {
  return { ok: false, message };
}
