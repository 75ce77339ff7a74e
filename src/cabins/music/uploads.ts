import { newStanzaId } from '../../chats/stanza';
import { errorText } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { uploadTrack } from './add-track';
import type { MusicTrack } from './state';
import type { TrackUpload } from './store';

const SHOWN_AFTER_MS = 30_000;

interface UploadNeeds {
  /** Who adds it. */
  ownNick(): string;
  /** Resolves once the track stands in the common queue. */
  deliver(track: MusicTrack): Promise<void>;
  onChange(): void;
}

/** Songs on their way into the queue. What fails stays in the list with its reason. */
export class TrackUploads {
  list: readonly TrackUpload[] = [];

  constructor(
    private readonly needs: UploadNeeds,
    private readonly life: AbortSignal,
  ) {}

  async add(name: string, getFile: () => Promise<File>): Promise<void> {
    const id = newStanzaId('up');
    const show = (phase: TrackUpload['phase'], error?: string) => {
      const upload = { id, name, phase, ...(error && { error }) };
      this.change([...this.list.filter((one) => one.id !== id), upload]);
    };
    show('decode');
    try {
      const file = await getFile();
      const track = await uploadTrack(file, this.needs.ownNick(), this.life, () => show('upload'));
      show('sent');
      await this.needs.deliver(track);
      show('done');
      setTimeout(() => this.dismiss(id), SHOWN_AFTER_MS);
    } catch (error) {
      if (this.life.aborted) return;
      appLog.warn('music', 'add file failed', error);
      show('error', errorText(error));
    }
  }

  /** The user has read why it failed. */
  dismiss(id: string): void {
    this.change(this.list.filter((one) => one.id !== id));
  }

  private change(list: readonly TrackUpload[]): void {
    this.list = list;
    this.needs.onChange();
  }
}
