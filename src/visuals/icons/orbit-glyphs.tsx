import { CALL_GLYPHS } from './call-glyphs';
import { MEDIA_GLYPHS } from './media-glyphs';
import { MESSAGE_GLYPHS } from './message-glyphs';
import { PLACE_GLYPHS } from './place-glyphs';
import { TOOL_GLYPHS } from './tool-glyphs';

/**
 * The orbit set: thin square-cornered drawings on a grid of 24 units, most with one small accent.
 * `ic-acc` fills an element with the accent, `ic-acc-s` strokes it, `ic-fill` fills it with the
 * text colour; everything else is a line.
 */
export const ORBIT_GLYPHS = {
  ...PLACE_GLYPHS,
  ...CALL_GLYPHS,
  ...MEDIA_GLYPHS,
  ...MESSAGE_GLYPHS,
  ...TOOL_GLYPHS,
};

export type OrbitIconName = keyof typeof ORBIT_GLYPHS;
