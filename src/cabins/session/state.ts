import { create } from 'zustand';
import type { BareJid } from '../../common/jid';

export type CabinVoice = 'off' | 'joining' | 'on';

/** The cabin that the user is in. Who else is there say the room and its call. */
export interface OpenCabin {
  readonly room: BareJid;
  readonly voice: CabinVoice;
  /** The microphone is open only while the user holds a key or the button. */
  readonly isPushToTalk: boolean;
  /** The user hears nothing of the cabin, and nobody there hears them. */
  readonly isDeafened: boolean;
  /** The device whose computer is heard here. */
  readonly player: string | null;
  /** Words for the user, shown until they are no longer true. */
  readonly notice: string | null;
  readonly error: string | null;
}

export const useOpenCabin = create<{ cabin: OpenCabin | null }>()(() => ({ cabin: null }));

interface Speakers {
  /** The devices of others that are heard right now, by nick. */
  readonly nicks: ReadonlySet<string>;
  readonly isSelf: boolean;
}

export const SILENCE: Speakers = { nicks: new Set(), isSelf: false };

/** Changes several times a second while people talk, so it has a store of its own. */
export const useSpeakers = create<Speakers>()(() => SILENCE);
