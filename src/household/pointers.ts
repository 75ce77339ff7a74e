import { rateLimit } from '../common/rate-limit';
import { DONE, NOT_ACTIVE, type RoomsResult, refusal } from './result';
import { newRoomsId, roomsStore } from './store';

const POINTER_MS = 2500;
const MAX_POINTERS = 20;
const LONGEST_ID = 80;

/** In pixels of the window. */
interface Box {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

let stamps: readonly number[] = [];

/** Shows a place on the screen of `owner`; x and y are shares of the picture. */
export function pointAtScreen(owner: string, x: number, y: number): RoomsResult {
  const { channelId, displayName } = roomsStore.getState();
  if (channelId === null) return NOT_ACTIVE;
  const allowed = rateLimit(stamps, Date.now(), 2000, 8);
  if (!allowed) return refusal('Указка отдыхает: не больше восьми отметок за две секунды.');
  stamps = allowed;
  const isValid = owner.length > 0 && owner.length <= LONGEST_ID && isShare(x) && isShare(y);
  if (!isValid) return refusal('Отметка вне картинки.');
  const mark = { id: newRoomsId(), owner, x, y, name: `${displayName} (вы)`, at: Date.now() };
  roomsStore.setState(({ pointers }) => ({ pointers: [...pointers, mark].slice(-MAX_POINTERS) }));
  setTimeout(() => {
    roomsStore.setState(({ pointers }) => ({
      pointers: pointers.filter((other) => other !== mark),
    }));
  }, POINTER_MS);
  return DONE;
}

/** Where a picture lies that is shown whole in the middle of a box. */
export function fitContain(box: Box, mediaWidth: number, mediaHeight: number): Box {
  if (Math.min(box.width, box.height, mediaWidth, mediaHeight) <= 0) return box;
  const scale = Math.min(box.width / mediaWidth, box.height / mediaHeight);
  const [width, height] = [mediaWidth * scale, mediaHeight * scale];
  const left = box.left + (box.width - width) / 2;
  return { left, top: box.top + (box.height - height) / 2, width, height };
}

/** A place of the window as shares of the box; null outside. */
export function relativePoint(box: Box, clientX: number, clientY: number) {
  const x = (clientX - box.left) / box.width;
  const y = (clientY - box.top) / box.height;
  return isShare(x) && isShare(y) ? { x, y } : null;
}

function isShare(value: number): boolean {
  return value >= 0 && value <= 1;
}
