import { playRadioBlip } from '../../alerts/tones';
import { type JoinCallOptions, roomCallManager } from '../../calls/group/manager';
import { useSettings } from '../../platform/settings';

/** When the others hear the user: by what is set, and by the key that is held to talk. */
export class OwnVoice {
  isListenOnly = false;
  /** Whoever doesn't hear the cabin doesn't talk there either. */
  isDeafened = false;
  private isKeyDown = false;
  /** What the call was told last. */
  private isAsked = false;

  constructor(
    life: AbortSignal,
    private readonly onChange: () => void,
  ) {
    // Whoever lets go of the key elsewhere isn't heard doing it.
    window.addEventListener('blur', this.releaseKey, { signal: life });
    document.addEventListener('visibilitychange', this.releaseKey, { signal: life });
  }

  get isWanted(): boolean {
    const { cabinPtt, cabinMicMuted } = useSettings.getState();
    if (this.isDeafened) return false;
    return cabinPtt ? this.isKeyDown : !this.isListenOnly && !cabinMicMuted;
  }

  /** How the call is to begin. */
  begin(): JoinCallOptions {
    this.isAsked = this.isWanted;
    return { listenOnly: this.isListenOnly, startMuted: !this.isAsked };
  }

  /** Tells the call what has changed since. */
  follow(): void {
    if (!useSettings.getState().cabinPtt || this.isDeafened) this.isKeyDown = false;
    if (this.isWanted === this.isAsked) return;
    this.isAsked = this.isWanted;
    roomCallManager.setMicOn(this.isAsked);
  }

  setOn(isOn: boolean): void {
    this.isKeyDown = false;
    if (isOn) {
      this.isListenOnly = false;
      this.isDeafened = false;
      // A microphone that didn't open may do so now.
      this.isAsked = false;
    }
    this.onChange();
  }

  setDeafened(isDeafened: boolean): void {
    this.isDeafened = isDeafened;
    this.onChange();
  }

  pressKey(): void {
    this.isKeyDown = useSettings.getState().cabinPtt && !this.isDeafened;
    this.onChange();
  }

  readonly releaseKey = (): void => {
    if (!this.isKeyDown) return;
    this.isKeyDown = false;
    this.onChange();
    playRadioBlip();
  };
}
