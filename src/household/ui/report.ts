import { removeToast, showToast } from '../../kit/toast';
import type { RoomsResult } from '../result';

const TOPIC = 'household';

/** Tells how a command went, in place of what was told before; a refusal stays until then. Answers whether it went well. */
export async function report(
  command: RoomsResult | Promise<RoomsResult>,
  success?: string,
): Promise<boolean> {
  const result = await command;
  const text = result.ok ? success : result.message;
  if (text) showToast(text, { topic: TOPIC, sticky: !result.ok });
  else clearReport();
  return result.ok;
}

export function clearReport(): void {
  removeToast(TOPIC);
}
