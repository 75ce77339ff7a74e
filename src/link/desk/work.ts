import { getBridge } from '../../bridge/bridge';
import { type LinkRole, useDeskState } from '../state';
import { shareClipboard } from './clipboard';
import type { Desk } from './desk';
import { receiveFiles } from './incoming-files';
import type { DeskMessage } from './messages';
import { createFileSender } from './outgoing-files';
import { OwnScreen } from './own-screen';

/** What the two do with each other's computers, beside talking. */
export class DeskWork {
  /** Only where this computer is the one that is seen. */
  readonly screen: OwnScreen | null;
  readonly sendFile: ReturnType<typeof createFileSender>;
  private readonly takeFile: ReturnType<typeof receiveFiles>;
  readonly clipboard: ReturnType<typeof shareClipboard>;

  constructor(
    private readonly role: LinkRole,
    private readonly desk: Desk,
    life: AbortSignal,
  ) {
    const send = (message: DeskMessage) => desk.send(message);
    this.screen = role === 'host' ? new OwnScreen({ life, engine: desk.engine, send }) : null;
    this.sendFile = createFileSender({ life, send, drain: (most) => desk.drain(most) });
    this.takeFile = receiveFiles(life, () => {
      // The question where to keep it would lie behind the program in which both are.
      if (role === 'host') void getBridge().windowFocus?.();
    });
    this.clipboard = shareClipboard(life, send);
  }

  /** Asks the other computer for something, where this side is the one that sees it. */
  ask(message: DeskMessage): void {
    if (this.role === 'watch') this.desk.send(message);
  }

  /** Each side takes only what the other one has a say in. */
  take(message: Exclude<DeskMessage, { t: 'chat' }>): void {
    switch (message.t) {
      case 'file':
      case 'chunk':
      case 'file-end':
        this.takeFile(message);
        break;
      case 'clip':
        void this.clipboard.take(message.text);
        break;
      case 'mons':
      case 'watching':
      case 'arm':
        if (this.role === 'watch') noteOtherScreen(message);
        break;
      default:
        this.screen?.take(message);
    }
  }
}

function noteOtherScreen(message: Extract<DeskMessage, { t: 'mons' | 'watching' | 'arm' }>): void {
  if (message.t === 'mons') useDeskState.setState({ monitors: message.items });
  else if (message.t === 'watching') {
    const { control, note } = useDeskState.getState();
    const isMoved = control === 'on';
    useDeskState.setState({
      watching: message.id,
      note: isMoved ? note : 'Экран компьютера открыт.',
    });
  } else {
    useDeskState.setState({
      control: message.on ? 'on' : 'off',
      note: message.on
        ? 'Можно двигать мышь по картинке. Клавиши – когда картинка в фокусе.'
        : 'Управление на компьютере выключено.',
    });
  }
}
