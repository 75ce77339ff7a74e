import { create } from 'zustand';
import { setCabinSelf, useCabin } from '../../calls/group/cabin-state';
import { roomCallManager } from '../../calls/group/manager';
import { sendRoomPresence } from '../../calls/group/presence';
import { showError } from '../../kit/toast';
import { errorText, Failure } from '../../platform/failure';
import { useFilm } from '../film/store';
import { type AppSoundCapture, captureAppSound } from './capture';
import { cabinRobotRelay } from './robot';

interface AppSoundView {
  isStarting: boolean;
  /** Why it doesn't play any more, or not yet; empty once the user has seen it. */
  news: string;
}

/** Whether it plays says `isComputerSoundRelayed()`. */
export const useAppSound = create<AppSoundView>()(() => ({ isStarting: false, news: '' }));

let active: AppSoundCapture | null = null;

/** Lets the cabin hear the music program on this computer, until the user leaves the talk. */
export async function relayAppSound(): Promise<void> {
  useAppSound.setState({ isStarting: true, news: '' });
  try {
    const { life } = cabinRobotRelay;
    if (!life) throw new Failure('voice_first');
    const capture = await captureAppSound();
    // Whoever has left it meanwhile and come back has to press again.
    if (life.aborted || !cabinRobotRelay.send(capture)) {
      capture.stop();
      throw new Failure('app_sound_not_taken');
    }
    setActiveComputerSound(capture);
  } catch (error) {
    explain(error);
  } finally {
    useAppSound.setState({ isStarting: false });
  }
}

export function stopActiveComputerSound(): void {
  active?.stop();
  useAppSound.setState({ news: 'Звук приложения убран из каюты.' });
}

/** The others see it, too. */
export function isComputerSoundRelayed(): boolean {
  return useCabin.getState().self.tunora;
}

export function onComputerSoundRelayed(listener: () => void): () => void {
  return useCabin.subscribe(({ self }, before) => {
    if (self.tunora !== before.self.tunora) listener();
  });
}

function setActiveComputerSound(capture: AppSoundCapture): void {
  active = capture;
  setComputerSoundRelayed(true);
  // A film wants to be heard alone.
  const stopListening = useFilm.subscribe(({ state }, before) => {
    if (state && state.url !== before.state?.url) stopActiveComputerSound();
  });
  capture.life.addEventListener('abort', () => {
    active = null;
    stopListening();
    setComputerSoundRelayed(false);
    if (capture.life.reason instanceof Failure) explain(capture.life.reason);
  });
}

function setComputerSoundRelayed(isOn: boolean): void {
  const room = roomCallManager.activeRoom;
  // Without a line nobody can be told; whoever enters the room again says it there.
  if (setCabinSelf({ tunora: isOn }) && room) sendRoomPresence(room).catch(() => {});
}

function explain(error: unknown): void {
  showError(error);
  useAppSound.setState({ news: errorText(error) });
}
