import { callController } from '../../calls/controller';
import { createRecovery } from '../../calls/recovery';
import { chatName } from '../../chats/chat-name';
import { serverNow } from '../../chats/server-clock';
import { cutText, oneLine } from '../../common/text';
import { showToast } from '../../kit/toast';
import { composeIceServers, type IceServer } from '../../media/peer/ice-servers';
import type { LogStep } from '../../media/peer/report';
import { createTimers } from '../../media/peer/timers';
import { errorText } from '../../platform/failure';
import { isLinkChatSeen, openLinkHub } from '../open-hub';
import { type DeskChatLine, type LinkRole, NO_DESK, useDeskState, useLinkSession } from '../state';
import { Desk, type DeskAction } from './desk';
import { MAX_CHAT_LENGTH } from './messages';
import { deskLimits } from './own-screen';
import { DeskVoice, playVoice } from './voice';
import { DeskWork } from './work';

/** A channel usually opens at once. */
const SLOW_MS = 12_000;
const CONNECT_LIMIT_MS = 60_000;
const MOST_LINES = 60;
const TOAST_LENGTH = 120;
const NEEDS_RELAY = 'Если вы не в одной сети, нужен тот же TURN, что у звонков.';
const NOT_OPEN = `Канал Link не открылся. ${NEEDS_RELAY}`;
const BROKEN = `Канал Link оборвался. ${NEEDS_RELAY}`;

interface DeskLineOptions {
  /** Ends everything. */
  life: AbortSignal;
  log: LogStep;
  tell(action: DeskAction, body: string): Promise<void>;
  /** The path has gone, or is back. */
  onPath(isThere: boolean): void;
  /** The other side has closed it. */
  onClosed(): void;
  /** The other side sends more than anybody can mean. */
  onFlood(): void;
  /** Nobody waits for the path any longer; the note says why. */
  onLost(note: string, wasConnected: boolean): void;
}

/** What the two have of each other while a session is up: the path, the voices and the chat. */
export class DeskLine {
  private servers: Promise<IceServer[]> | undefined;
  private opening: Promise<Desk> | undefined;
  /** Without its first offer nothing comes of the connection. */
  private offering: Promise<void> | undefined;
  private desk: Desk | undefined;
  private voice: DeskVoice | undefined;
  work: DeskWork | undefined;
  private isUnattended = false;
  private wasConnected = false;
  /** Nothing is told to the other device before both want it. */
  private agree = () => {};
  private readonly agreed = new Promise<void>((resolve) => {
    this.agree = resolve;
  });
  private readonly timers;

  constructor(private readonly options: DeskLineOptions) {
    const { life } = options;
    this.timers = createTimers(life);
    const stopFollowing = callController.on(() => {
      if (isHeardInCall() && useDeskState.getState().micOn) void this.setMic(false);
    });
    life.addEventListener('abort', () => {
      stopFollowing();
      useDeskState.setState(NO_DESK);
    });
  }

  /** Asks for relays while somebody is still being waited for: a server may take its time. */
  askServers(): Promise<IceServer[]> {
    this.servers ??= composeIceServers();
    return this.servers;
  }

  /** Also makes the own description, where this side is to offer it. */
  prepare(role: LinkRole, isCaller: boolean): void {
    const isOfferer = role === 'host' || (role === 'files' && isCaller);
    this.opening ??= this.askServers().then((servers) => this.connect(servers, role, isOfferer));
    this.offering ??= this.opening.then((desk) => (isOfferer ? desk.offer() : undefined));
    this.report(this.offering);
  }

  /** `isUnattended`: the other side has come by PIN, and nobody has to sit here. */
  open(role: LinkRole, isCaller: boolean, isUnattended: boolean): void {
    this.isUnattended = isUnattended;
    useDeskState.setState({ ...NO_DESK, note: 'Открываю канал.' });
    this.timers.start('slow', SLOW_MS, () => useDeskState.setState({ note: NOT_OPEN }));
    // The other side may be gone before it has said anything.
    this.timers.start('connect', CONNECT_LIMIT_MS, () => this.options.onLost(NOT_OPEN, false));
    this.prepare(role, isCaller);
    this.offering?.catch(() => {
      if (this.options.life.aborted) return;
      const canOpen = typeof RTCPeerConnection === 'function';
      const note = canOpen ? 'Канал Link не открылся.' : 'Этот экран канал Link не открывает.';
      this.options.onLost(note, false);
    });
    this.agree();
  }

  take(action: DeskAction, body: string): void {
    this.report(this.opening?.then((desk) => desk.take(action, body)));
  }

  async setMic(isOn: boolean): Promise<string | null> {
    if (!useDeskState.getState().voiceReady) {
      return 'Голос в этом сеансе недоступен: на той стороне старая версия';
    }
    if (isOn && isHeardInCall()) return 'Вас уже слышно в звонке';
    try {
      await this.voice?.turn(isOn);
      return null;
    } catch (error) {
      return errorText(error);
    }
  }

  write(text: string): string | null {
    const line = text.trim();
    if (!line) return null;
    if (line.length > MAX_CHAT_LENGTH) return 'Слишком длинное сообщение';
    if (!this.desk?.send({ t: 'chat', text: line })) return 'Канал ещё не открыт';
    addLine('me', line);
    return null;
  }

  private connect(iceServers: IceServer[], role: LinkRole, isOfferer: boolean): Desk {
    const { life, log, tell, onPath, onClosed, onFlood, onLost } = this.options;
    const followPath = (isThere: boolean) => {
      onPath(isThere);
      this.work?.screen?.followPath(isThere);
    };
    const desk: Desk = new Desk({
      iceServers,
      isOfferer,
      hasScreen: role === 'host',
      limits: deskLimits,
      life,
      tell: (action, body) => this.agreed.then(() => tell(action, body)),
      recovery: createRecovery({
        role: isOfferer ? 'initiator' : 'responder',
        life,
        log,
        restart: () => desk.offer(),
        onConnected: () => {
          this.timers.stop('connect');
          if (this.wasConnected) followPath(true);
          this.wasConnected = true;
        },
        onInterrupted: () => followPath(false),
        onLost: (_error, waitedMs) => {
          if (waitedMs === undefined) onLost(BROKEN, false);
          else onLost(`Связь не вернулась за ${waitedMs / 1000} с.`, true);
        },
      }),
      onOpen: () => {
        this.timers.stop('slow');
        const sections = desk.engine.pc.getTransceivers();
        const voiceReady = sections.some(({ receiver }) => receiver.track.kind === 'audio');
        useDeskState.setState({ open: true, voiceReady, note: 'Канал открыт.' });
        void this.work?.screen?.begin(this.isUnattended);
      },
      onClosed,
      onFlood,
      onMessage: (message) => {
        if (message.t !== 'chat') {
          this.work?.take(message);
          return;
        }
        addLine('peer', message.text);
        // Whoever is visited may be anywhere; the other one has a window before the eyes.
        if (role === 'host' && !isLinkChatSeen()) sayAtHost(message.text);
      },
      onRemoteStream: (stream) => {
        playVoice(stream, life);
        const [picture = null] = stream.getVideoTracks();
        if (role === 'watch') useDeskState.setState({ picture });
      },
    });
    this.desk = desk;
    this.work = new DeskWork(role, desk, life);
    this.voice = new DeskVoice({
      life,
      log,
      send: (track) => desk.engine.replaceAudio(track),
      onMicrophone: (micOn) => {
        if (!life.aborted) useDeskState.setState({ micOn });
      },
    });
    return desk;
  }

  /** What goes wrong with one step may go well with the next. */
  private report(step: Promise<unknown> | undefined): void {
    const { life, log } = this.options;
    step?.catch((error) => life.aborted || log('warn', 'шаг не вышел', `${error}`));
  }
}

/** Through a call with the same person, who would hear everything twice. */
function isHeardInCall(): boolean {
  const { current } = callController;
  const { peer } = useLinkSession.getState();
  return current?.state === 'active' && !current.isMuted && current.peerJid === peer;
}

/** With the name: these words could else pass for the application's own. */
function sayAtHost(text: string): void {
  const { peer } = useLinkSession.getState();
  const options = { isSecret: true, topic: 'link-chat', onPress: openLinkHub };
  const author = peer ? `${chatName(peer)}: ` : '';
  showToast(`Link: ${author}${cutText(oneLine(text), TOAST_LENGTH)}`, options);
}

function addLine(from: DeskChatLine['from'], text: string): void {
  const { chat } = useDeskState.getState();
  useDeskState.setState({ chat: [...chat, { from, text, at: serverNow() }].slice(-MOST_LINES) });
}
