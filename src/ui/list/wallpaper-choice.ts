import { useChatPrefs } from '../../chats/chat-prefs';
import type { BareJid } from '../../common/jid';
import { showToast } from '../../kit/toast';
import { appLog } from '../../platform/log';

const MAX_BYTES = 2_500_000;

/** Asks for a picture and makes it the chat's background on this device. */
export function pickWallpaper(jid: BareJid): void {
  const input = document.createElement('input');
  input.type = 'file';
  input.accept = 'image/*,image/gif,image/webp';
  input.addEventListener('change', () => {
    const [file] = input.files ?? [];
    if (file) void setWallpaperFile(jid, file);
  });
  input.click();
}

export async function setWallpaperFile(jid: BareJid, file: File): Promise<void> {
  if (file.size > MAX_BYTES) {
    showToast('Файл фона до ~2.5 МБ (сжимайте картинку)');
    return;
  }
  try {
    await useChatPrefs.getState().setWallpaper(jid, await readAsDataUrl(file));
  } catch (error) {
    appLog.warn('ui', 'wallpaper not stored', error);
    showToast('Не удалось сохранить фон чата');
  }
}

function readAsDataUrl(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}
