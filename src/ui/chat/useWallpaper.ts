import { type CSSProperties, useEffect, useState } from 'react';
import { useChatPrefs } from '../../chats/chat-prefs';
import { loadWallpaper } from '../../chats/wallpapers';
import type { BareJid } from '../../common/jid';
import { appLog } from '../../platform/log';

/** The style that puts a chat's wallpaper behind it; none without one. */
export function useWallpaper(jid: BareJid): CSSProperties | undefined {
  const chosen = useChatPrefs((prefs) => prefs.get(jid).wallpaper);
  const [picture, setPicture] = useState<string>();
  useEffect(() => {
    let isCurrent = true;
    const show = (loaded?: string) => isCurrent && setPicture(loaded);
    if (chosen) {
      loadWallpaper(chosen).then(show, (error) => {
        appLog.warn('ui', 'wallpaper not loaded', error);
        show();
      });
    } else {
      show();
    }
    return () => {
      isCurrent = false;
    };
  }, [chosen]);
  if (!picture) return undefined;
  if (!/^(data:|http|blob:)/.test(picture)) return { background: picture };
  return { background: `var(--chat-veil), url(${JSON.stringify(picture)}) center / cover` };
}
