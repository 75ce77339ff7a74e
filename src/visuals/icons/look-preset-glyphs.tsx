import type { ReactNode } from 'react';

/** Pictograms of the look presets, by the key that a preset names; drawn with round lines. */
export const LOOK_PRESET_GLYPHS = {
  sun: (
    <>
      <circle cx="12" cy="12" r="4.5" />
      <path d="M12 2.6V4.8M12 19.2V21.4M2.6 12H4.8M19.2 12H21.4M5.4 5.4L6.9 6.9M17.1 17.1L18.6 18.6M5.4 18.6L6.9 17.1M17.1 6.9L18.6 5.4" />
    </>
  ),
  leaf: (
    <path d="M6.6 17.4C2.6 10 8.6 3.6 20.4 3.6C20.4 15.4 14 21.4 6.6 17.4ZM3.6 20.4L14.4 9.6" />
  ),
  gem: (
    <path d="M6.6 4H17.4L21.4 9.4L12 20.6L2.6 9.4ZM2.6 9.4H21.4M8.4 9.4L12 20.6L15.6 9.4L12 4L8.4 9.4" />
  ),
  spark: (
    <path d="M9.8 2.8C10.6 7.8 12.4 9.6 17.4 10.4C12.4 11.2 10.6 13 9.8 18C9 13 7.2 11.2 2.2 10.4C7.2 9.6 9 7.8 9.8 2.8ZM18 14.6C18.3 16.8 19.2 17.7 21.4 18C19.2 18.3 18.3 19.2 18 21.4C17.7 19.2 16.8 18.3 14.6 18C16.8 17.7 17.7 16.8 18 14.6Z" />
  ),
} satisfies Record<string, ReactNode>;
