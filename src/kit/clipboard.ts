import { appLog } from '../platform/log';
import { createPlatform } from '../platform/services';
import { showToast } from './toast';

/** Puts the text on the clipboard and says so. Answers whether it worked. */
export async function copyText(text: string, toast = 'Скопировано'): Promise<boolean> {
  const { ok } = await createPlatform().clipboard.writeText(text);
  const copied = ok || copyThroughField(text);
  showToast(copied ? toast : 'Не вышло скопировать – выделите текст вручную');
  return copied;
}

/** Puts a picture on the clipboard and says so. Programs take it from there as PNG only. */
export async function copyPicture(picture: Promise<Blob>): Promise<void> {
  try {
    // The promise goes in as it is: by the time that the file is there, the press is long over.
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': picture.then(toPng) })]);
    showToast('Картинка скопирована');
  } catch (error) {
    appLog.warn('ui', 'picture not copied', error);
    showToast('Картинку скопировать не вышло. Её можно скачать.');
  }
}

async function toPng(picture: Blob): Promise<Blob> {
  if (picture.type === 'image/png') return picture;
  const bitmap = await createImageBitmap(picture);
  const surface = new OffscreenCanvas(bitmap.width, bitmap.height);
  surface.getContext('2d')?.drawImage(bitmap, 0, 0);
  bitmap.close();
  return surface.convertToBlob({ type: 'image/png' });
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
