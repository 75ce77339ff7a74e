import { create } from 'zustand';
import { currentAccount } from '../../../chats/account';
import type { BareJid } from '../../../common/jid';
import { showToast } from '../../../kit/toast';
import { micConstraints } from '../../../media/own/capture';
import { explainMicrophone } from '../../../media/own/explain-microphone';
import { silence } from '../../../media/own/one-sound';
import { askPhonePermissions } from '../../../media/own/phone';
import { openDevices, type Recording, startRecording } from '../../../media/own/recording';
import { sendComposed } from '../send-composed';
import { addStaged } from '../staged';

/** What is smaller holds no word. */
const LEAST_BYTES = 500;
const TOO_EARLY = 'Микрофон ещё включался: ничего не записано. Говорите, когда пойдёт время.';
const KEPT = 'Голосовое не отправлено: оно ждёт среди вложений чата.';
const TYPES = [
  'audio/webm;codecs=opus',
  'audio/webm',
  'audio/mp4;codecs=mp4a.40.2',
  'audio/mp4',
  'audio/aac',
];

/** A voice message while it is being spoken. */
interface Take {
  chat: BareJid;
  /** Ends the recording: the microphone closes, and what was said is forgotten. */
  owner: AbortController;
  /** Null until the microphone is open. */
  running: { stream: MediaStream; recording: Recording; sinceMs: number } | null;
  /** It goes on without a finger on the button. */
  isLocked: boolean;
  /** The microphone is gone. What was said can still be sent. */
  isBroken: boolean;
}

interface VoiceStore {
  take: Take | null;
  /** A phone has one button for both, and this one records video notes at the moment. */
  films: boolean;
  switchToFilms(films: boolean): void;
  start(chat: BareJid, isLocked: boolean): Promise<void>;
  lock(): void;
  /** Ends the recording and sends it. */
  send(): Promise<void>;
  /** Ends the recording. What was said waits among the attachments of its chat. */
  keep(): Promise<void>;
  /** Ends the recording, and nothing is left of it. */
  drop(): void;
}

/** The voice message that the open chat's composer records. It ends with the composer. */
export const useVoice = create<VoiceStore>()((set, get) => ({
  take: null,
  films: false,
  switchToFilms: (films) => set({ films }),

  async start(chat, isLocked) {
    if (get().take) return;
    const owner = new AbortController();
    const { signal } = owner;
    const change = (changes: Partial<Take>) =>
      set(({ take }) => (take?.owner === owner ? { take: { ...take, ...changes } } : {}));
    silence();
    set({ take: { chat, owner, running: null, isLocked, isBroken: false } });
    try {
      await askPhonePermissions(false);
      const stream = await openDevices(await micConstraints(), signal);
      const onBreak = () => change({ isBroken: true, isLocked: true });
      const recording = startRecording(stream, { signal, types: TYPES, onBreak });
      change({ running: { stream, recording, sinceMs: performance.now() } });
    } catch (error) {
      if (signal.aborted) return;
      get().drop();
      showToast(explainMicrophone(error), { topic: 'microphone' });
    }
  },

  lock: () => set(({ take }) => ({ take: take && { ...take, isLocked: true } })),

  async send() {
    const { take } = get();
    if (!take) return;
    set({ take: null });
    if (!take.running) showToast(TOO_EARLY, { topic: 'microphone' });
    const file = await finish(take);
    if (!file) return;
    sendComposed(take.chat, { files: [{ file, mode: 'auto' }], body: '', reply: null });
    window.dispatchEvent(new Event('oc-scroll-bottom'));
  },

  async keep() {
    const { take } = get();
    if (!take) return;
    set({ take: null });
    const file = await finish(take);
    if (!file) return;
    addStaged(take.chat, [file], 'auto');
    showToast(KEPT, { topic: 'microphone' });
  },

  drop() {
    get().take?.owner.abort();
    set({ take: null });
  },
}));

/** Closes the microphone. null when nothing was heard, or whoever spoke has logged out. */
async function finish({ running, owner }: Take): Promise<File | null> {
  const account = currentAccount();
  try {
    const voice = await running?.recording.finish();
    if (!voice || voice.size < LEAST_BYTES || !account.isCurrent()) return null;
    const name = `voice-${Date.now()}.${extensionOf(voice.type)}`;
    return new File([voice], name, { type: voice.type });
  } finally {
    owner.abort();
  }
}

function extensionOf(type: string): string {
  if (type.includes('mp4')) return 'm4a';
  return type === 'audio/aac' ? 'aac' : 'webm';
}
