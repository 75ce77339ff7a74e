import type { LinkInputEvent, LinkScreen } from '../../common/bridge';
import { linkVirtualKey } from '../../common/link-keys';

/** A place in the picture of a screen, from 0 to 1 in each direction. */
export interface UnitPoint {
  x: number;
  y: number;
}

/** What the user does on the picture, on its way to the computer. `b` as for the host, 0 for a move. */
export type InputMessage =
  ({ t: 'ptr'; b: 0 | 1 | 2 | 3 | 4 } & UnitPoint) | { t: 'key'; code: string; down: boolean };

type Bounds = NonNullable<LinkScreen['bounds']>;

/** The same for the host process of the computer whose screen is shown; null for what can't be meant. */
export function inputEventOf(message: InputMessage, shown: Bounds): LinkInputEvent | null {
  if (message.t === 'key') {
    const vk = linkVirtualKey(message.code);
    return vk === null ? null : { op: 'key', vk, down: message.down };
  }
  const point = unitToScreenPoint(message, shown);
  if (!point) return null;
  return message.b === 0 ? { op: 'move', ...point } : { op: 'click', ...point, b: message.b };
}

export function unitToScreenPoint({ x, y }: UnitPoint, shown: Bounds): UnitPoint | null {
  const isInside = x >= 0 && x <= 1 && y >= 0 && y <= 1;
  if (!isInside || shown.width < 2 || shown.height < 2) return null;
  return {
    x: Math.round(shown.x + x * (shown.width - 1)),
    y: Math.round(shown.y + y * (shown.height - 1)),
  };
}
