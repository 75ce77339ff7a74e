/**
 * Six digits that both devices make of the two certificates. Somebody between them would have to
 * show each side a certificate of his own, and the codes would differ.
 */
export async function callVerificationCode(local: string, remote: string): Promise<string> {
  const both = [local, remote].sort().join('|');
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(both));
  const digits = `${new DataView(digest).getUint32(0) % 1_000_000}`.padStart(6, '0');
  return `${digits.slice(0, 3)} ${digits.slice(3)}`;
}
