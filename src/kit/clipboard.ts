import { createPlatform } from '../platform/services';
import { showToast } from './toast';

/** Puts the text on the clipboard and says so. Answers whether it worked. */
export async function copyText(text: string, toast = 'Скопировано'): Promise<boolean> {
  const { ok } = await createPlatform().clipboard.writeText(text);
  const copied = ok || copyThroughField(text);
  showToast(copied ? toast : 'Не вышло скопировать – выделите текст вручную');
  return copied;
}

// Without focus or permission the clipboard refuses, but the copy command of a selection may work.
function copyThroughField(text: string): boolean {
  const focused = document.activeElement;
  const field = document.createElement('textarea');
  field.value = text;
  field.readOnly = true;
  field.style.cssText = 'position:fixed;left:-9999px;top:0;opacity:0';
  document.body.append(field);
  field.select();
  try {
    return document.execCommand('copy');
  } catch {
    return false;
  } finally {
    field.remove();
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true });
  }
}
