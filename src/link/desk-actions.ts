/**
 * What the user does with the other computer, or lets it do with this one. Whatever can't be done is said
 * in the session's own window, as `news` of `useDeskState`.
 */
import type { InputMessage } from './desk/input';
import { MAX_ARRIVING_BYTES, MOST_FILES } from './desk/messages';
import { currentTalk } from './session/current';
import { noteControl } from './session/incoming';
import { type DeskQuality, tellAtDesk, useDeskState, useLinkSession } from './state';

const NOT_OPEN = 'Канал ещё не открыт';
/** The text has to be on the other clipboard first. */
const PASTE_AFTER_MS = 300;

/** On this computer; on the other one its user has a say. */
export async function shareMonitor(id: string): Promise<void> {
  await answer(work()?.screen?.share(id));
}

export function requestMonitor(id: string): void {
  const { control, watching } = useDeskState.getState();
  if (control !== 'on' && watching && id !== watching) {
    tellAtDesk('На компьютере спросили, показать ли этот монитор.');
  }
  work()?.ask({ t: 'watch', id });
}

export async function setDeskControl(isOn: boolean): Promise<void> {
  const { peer } = useLinkSession.getState();
  if (peer) noteControl(peer, isOn);
  await answer(work()?.screen?.setControl(isOn));
}

export function sendDeskInput(message: InputMessage): void {
  work()?.ask(message);
}

/** Somebody who has just copied something wants to paste it there. */
export function shareClipboardNow(): void {
  work()?.clipboard.hurry();
}

/** A phone's keyboard names no keys, so its text goes there as a copied one and is pasted. */
export async function typeThere(text: string): Promise<void> {
  const there = work();
  there?.ask({ t: 'clip', text });
  await new Promise((resolve) => setTimeout(resolve, PASTE_AFTER_MS));
  for (const down of [true, false]) {
    const keys = ['ControlLeft', 'KeyV'];
    for (const code of down ? keys : keys.toReversed()) there?.ask({ t: 'key', code, down });
  }
}

export function setDeskQuality(q: DeskQuality): void {
  useDeskState.setState({ quality: q });
  work()?.ask({ t: 'quality', q });
}

export async function sendDeskFiles(files: Iterable<File>): Promise<void> {
  const all = [...files];
  const bytes = all.reduce((sum, { size }) => sum + size, 0);
  // The other side would refuse the rest, or take it for a flood, and here it would pass for sent.
  if (all.length > MOST_FILES || bytes > MAX_ARRIVING_BYTES) {
    tellAtDesk(`Файлы не отправлены: за раз можно ${MOST_FILES}, вместе до 512 МБ.`);
    return;
  }
  await Promise.all(all.map((file) => answer(work()?.sendFile(file))));
}

function work() {
  return currentTalk()?.work;
}

async function answer(action: Promise<string | null> | undefined): Promise<void> {
  const refusal = action ? await action : NOT_OPEN;
  if (refusal) tellAtDesk(refusal);
}
