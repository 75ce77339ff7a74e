import { showPrompt } from '../../../kit/prompt';
import { showToast } from '../../../kit/toast';
import { musicRoomManager } from '../../session/manager';
import { attempt } from '../../ui/attempt';
import { parseYandexMusicLink } from '../links';
import { useMusic } from '../store';

const SONG_FILES = 'audio/*,.mp3,.m4a,.flac,.wav,.ogg';
const SONG_LINK = /^[^?#]*\.(mp3|m4a|aac|ogg|oga|opus|wav|flac)(\?|$)/i;

/** Lets the user pick songs on this device, and adds them to the queue. */
export function chooseSongs(): void {
  const input = document.createElement('input');
  Object.assign(input, { type: 'file', accept: SONG_FILES, multiple: true });
  input.addEventListener('change', () => {
    void attempt(() => musicRoomManager.music?.addFiles([...(input.files ?? [])]));
  });
  input.click();
}

/** A link to a song goes into the leader's queue; any other is something to listen to later. */
export function askTrackLink(): void {
  const { isLeader } = useMusic.getState();
  showPrompt({
    title: isLeader ? 'Ссылка на файл mp3 или предложение' : 'Предложить трек (ссылка)',
    submitLabel: isLeader ? 'Добавить' : 'Предложить',
    placeholder: 'https://…',
    onSubmit: (link) => void attempt(() => takeLink(link)),
  });
}

export function askToOpenForAll(): void {
  showPrompt({
    title: 'Открыть у всех',
    submitLabel: 'Открыть у всех',
    placeholder: 'https://music.yandex.ru/…',
    onSubmit: (link) => void attempt(() => musicRoomManager.music?.openForAll(link)),
  });
}

/** What a proposed link is called that nobody has named. */
export function wishTitle(link: string): string {
  return parseYandexMusicLink(link) ? 'Песня из Яндекс Музыки' : link;
}

async function takeLink(link: string): Promise<void> {
  const { music } = musicRoomManager;
  if (!/^https?:\/\//i.test(link)) showToast('Нужна ссылка, начинающаяся с http');
  else if (useMusic.getState().isLeader && SONG_LINK.test(link)) await music?.addFromUrl(link);
  else await music?.propose(link, wishTitle(link));
}
