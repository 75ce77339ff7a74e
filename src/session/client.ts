import { Client } from '@xmpp/client-core';
import createIqCallee from '@xmpp/iq/callee.js';
import createIqCaller from '@xmpp/iq/caller.js';
import createMiddleware from '@xmpp/middleware';
import bindResource from '@xmpp/resource-binding';
import createStreamFeatures from '@xmpp/stream-features';
import createStreamManagement from '@xmpp/stream-management';
import addWebSocket from '@xmpp/websocket';
import { newStanzaId, type XmlElement, xml } from '../chats/stanza';
import { bareJid } from '../common/jid';
import { Failure } from '../platform/failure';
import { appLog } from '../platform/log';
import { authenticate, SASL_NS } from './sasl/authenticate';
import { StanzaRefusal } from './stanza-refusal';

const STREAMS_NS = 'http://etherx.jabber.org/streams';
const BIND_NS = 'urn:ietf:params:xml:ns:xmpp-bind';
const SESSION_NS = 'urn:ietf:params:xml:ns:xmpp-session';
const START_LIMIT_MS = 20_000;
/** The network that a line was opened in may be gone, too. */
const OPEN_LINE_LIMIT_MS = 8_000;
/** A dead line never says goodbye; the server notices by itself. */
const STOP_LIMIT_MS = 1_000;
const REQUEST_LIMIT_MS = 30_000;

/** Browsers cut what is longer into several frames, and servers hang up on those (RFC 7395, 3.3). */
const MAX_STANZA_BYTES = 65_000;

/** Far more than anybody needs: what reads an id keeps it, and often says it again. */
const MAX_ID_LENGTH = 512;

const SM_NS = 'urn:xmpp:sm:3';
/** A slow server takes seconds for so many characters. It should say how far it is, now and then. */
const ACK_REQUEST_CHARS = 16_000;

/** The stanza hasn't left and never will: sending it again ends in the same way. */
export class StanzaTooLong extends Failure {
  constructor() {
    super('stanza_too_long');
  }
}

/** An element is the result, or the refusal when it is an `error`; true is an empty result. */
export type IqAnswer = XmlElement | true | undefined;
type IqHandler = (iq: XmlElement) => IqAnswer | Promise<IqAnswer>;

interface XmppEvents {
  /** Every incoming message, presence and IQ. */
  stanza: XmlElement;
  /** The bound full JID. */
  online: string;
  /** What the server or a handler complained about while online, perhaps with a `condition`. */
  error: Error & { condition?: string };
  /** The session that was online has ended, whoever ended it. */
  offline: undefined;
}

/** One connection: started once, stopped once, and then replaced by a new one. */
export interface XmppClient {
  /** Fails when the client isn't online, and with `StanzaTooLong`, which the line survives. */
  send(element: XmlElement): Promise<void>;
  /**
   * Ask before sending: true once the server has taken the stanza, false when the line ended and
   * nobody knows. A server that doesn't count stanzas is believed to take them all.
   */
  isTaken(element: XmlElement): Promise<boolean>;
  /** Has the server say now what it has taken: before anything that it gets after that. */
  askTaken(): Promise<void>;
  /** When the server last took something, in the time of `performance.now()`. */
  lastTakenAt(): number;
  /** How much has left that the server hasn't taken yet, as far as it has said. */
  untakenChars(): number;
  readonly iqCaller: {
    /** Gives the "result"; fails with a `StanzaRefusal`, without an answer, and while not online. */
    request(iq: XmlElement, timeoutMs?: number): Promise<XmlElement>;
  };
  /**
   * Answers for requests whose one child has this name and namespace. This is the only place that
   * answers: what no handler claims, or a handler leaves undefined, is "service-unavailable".
   */
  readonly iqCallee: {
    get(xmlns: string, name: string, handler: IqHandler): void;
    set(xmlns: string, name: string, handler: IqHandler): void;
  };
  on<Name extends keyof XmppEvents>(event: Name, listener: (value: XmppEvents[Name]) => void): void;
  /** Resolves after "online". A client that fails to start has stopped itself. */
  start(): Promise<void>;
  /** Never fails, and never takes much longer than two seconds. */
  stop(): Promise<void>;
  readonly streamManagement: { readonly enabled: boolean; readonly id: string };
}

export interface XmppClientOptions {
  /** A wss or ws address. */
  service: string;
  domain: string;
  username: string;
  password: string;
  resource: string;
  /** One that is open already. */
  line?: WebSocket;
}

export function createXmppClient(options: XmppClientOptions): XmppClient {
  const { service, domain, username, password, resource, line } = options;
  const entity = new Client({ service, domain });
  entity.timeout = START_LIMIT_MS;
  // The packages would carry the login to whatever host the server names.
  entity._onSeeOtherHost = (error) => entity.emit('error', error);
  addWebSocket({ entity });
  if (line) takeLine(entity, line);
  let unconfirmedChars = 0;
  const write = entity.write.bind(entity);
  // Here, because answers that nobody calls `send` for come this way too.
  entity.write = async (text) => {
    if (new TextEncoder().encode(text).length > MAX_STANZA_BYTES) throw new StanzaTooLong();
    unconfirmedChars += text.length;
    // Whatever a closing or closed line says about itself.
    await write(text).catch((error) => {
      throw new Failure('no_line', '', String(error));
    });
  };
  const readElement = entity._onElement.bind(entity);
  entity._onElement = (element) => {
    try {
      dropAbsurdIds(element);
      readElement(element);
    } catch (error) {
      // Thrown further, it would leave the parser inside this element, deaf to all that follow.
      appLog.warn('xmpp', 'unreadable stanza', error);
    }
  };

  const middleware = createMiddleware({ entity });
  const streamFeatures = createStreamFeatures({ middleware });
  streamFeatures.use('mechanisms', SASL_NS, async (_context, _next, offer) => {
    await authenticate(entity, offer, { username, password }, service);
    await entity.restart();
  });
  streamFeatures.use('bind', BIND_NS, async ({ stanza }, next) => {
    await next();
    const session = stanza.getChild('session', SESSION_NS);
    if (session && !session.getChild('optional')) {
      const iq = xml('iq', { type: 'set' }, xml('session', { xmlns: SESSION_NS }));
      await iqCaller.request(iq, REQUEST_LIMIT_MS);
    }
    comeOnline();
  });
  // Before the callers and handlers of IQs, which keep what they take from the ones behind them:
  // the server compares its count of stanzas with the one that is kept here.
  const streamManagement = createStreamManagement({ streamFeatures, entity, middleware });
  const untaken = new Map<XmlElement, (isTaken: boolean) => void>();
  let lastTakenAt = 0;
  streamManagement.on('ack', (stanza) => {
    lastTakenAt = performance.now();
    untaken.get(stanza)?.(true);
  });
  const iqCaller = createIqCaller({ middleware, entity });
  middleware.use(async (_context, next) => {
    const answer = await next();
    const error = answer?.attrs.type === 'error' ? answer.getChild('error') : undefined;
    // The packages say the whole question again, which costs as much as its sender likes.
    if (answer && error) answer.children.splice(0, answer.children.length, error);
    // Without an id nobody would know what it answers.
    return answer?.attrs.id ? answer : undefined;
  });
  const iqCallee = createIqCallee({ middleware, entity });
  bindResource({ streamFeatures, iqCaller }, resource);

  const listeners: { [Name in keyof XmppEvents]: ((value: XmppEvents[Name]) => void)[] } = {
    stanza: [],
    online: [],
    error: [],
    offline: [],
  };
  /** Those who wait for the client to start or for an answer; they fail when it ends. */
  const waiting = new Set<(error: Error) => void>();
  let phase: 'starting' | 'online' | 'ended' = 'starting';
  let reportStart = () => {};
  let stopped = Promise.resolve();

  entity.on('stanza', (stanza) => {
    // What a line still says after it was given up comes once more over the next one.
    if (phase !== 'ended') tell('stanza', stanza);
  });
  entity.on('nonza', (element) => {
    const isOffer = element.is('features', STREAMS_NS);
    if (!isOffer || element.getChild('mechanisms', SASL_NS) || element.getChild('bind', BIND_NS)) {
      return;
    }
    // The packages would wait for more, and the server has said all.
    end(new Failure('no_mechanism', '', `No way to log in: ${element}`));
  });
  entity.on('disconnect', () => end(new Failure('no_line')));
  entity.on('error', (error) => {
    if (error instanceof StanzaTooLong) appLog.warn('xmpp', 'answer too long to be sent');
    else if (phase === 'starting') end(readable(error));
    // A broken socket closes next, and that says it all.
    else if (phase === 'online' && !isSocketError(error)) tell('error', error);
  });

  function tell<Name extends keyof XmppEvents>(event: Name, value: XmppEvents[Name]): void {
    for (const listener of listeners[event]) listener(value);
  }

  function comeOnline(): void {
    if (phase !== 'starting') return;
    // Only the device is the server's to name. As somebody else the user would begin with new keys, and
    // seal everything for that account's devices, too.
    if (comparable(bareJid(String(entity.jid))) !== comparable(`${username}@${domain}`)) {
      end(new Failure('wrong_account'));
      return;
    }
    phase = 'online';
    tell('online', String(entity.jid));
    reportStart();
  }

  function end(reason: Error): Promise<void> {
    if (phase === 'ended') return stopped;
    const wasOnline = phase === 'online';
    phase = 'ended';
    for (const fail of waiting) fail(reason);
    for (const settle of untaken.values()) settle(false);
    entity.timeout = STOP_LIMIT_MS;
    stopped = entity.stop().then(() => {});
    // Not after the goodbye, which a dead line holds up: until then everybody would go on sending.
    if (wasOnline) tell('offline', undefined);
    return stopped;
  }

  async function askTaken(): Promise<void> {
    if (!streamManagement.enabled) return;
    unconfirmedChars = 0;
    await entity.send(xml('r', { xmlns: SM_NS }));
  }

  /** Like the promise that `begin` makes, but never outlives this client. */
  function whileAlive<Result>(begin: () => Promise<Result>): Promise<Result> {
    if (phase === 'ended') return Promise.reject(new Failure('no_line'));
    return new Promise((resolve, reject) => {
      waiting.add(reject);
      begin()
        .then(resolve, (error) => reject(readable(error)))
        .finally(() => waiting.delete(reject));
    });
  }

  return {
    streamManagement,
    async send(element) {
      if (phase !== 'online') throw new Failure('no_line');
      try {
        await entity.send(element);
        if (unconfirmedChars > ACK_REQUEST_CHARS) await askTaken();
      } catch (error) {
        untaken.get(element)?.(false);
        throw error;
      }
    },
    async isTaken(element) {
      if (phase !== 'online') return false;
      if (!streamManagement.enabled) return true;
      const isTaken = await new Promise<boolean>((resolve) => untaken.set(element, resolve));
      untaken.delete(element);
      return isTaken;
    },
    askTaken,
    lastTakenAt: () => lastTakenAt,
    untakenChars: () =>
      streamManagement.outbound_q.reduce((sum, { stanza }) => sum + `${stanza}`.length, 0),
    iqCaller: {
      request(iq, timeoutMs = REQUEST_LIMIT_MS) {
        // In the middle of a login the server would hang up.
        if (phase !== 'online') return Promise.reject(new Failure('no_line'));
        iq.attrs.id ??= newStanzaId('iq');
        return whileAlive(() => iqCaller.request(iq, timeoutMs));
      },
    },
    iqCallee: {
      get: (xmlns, name, handler) => iqCallee.get(xmlns, name, ({ stanza }) => handler(stanza)),
      set: (xmlns, name, handler) => iqCallee.set(xmlns, name, ({ stanza }) => handler(stanza)),
    },
    on: (event, listener) => {
      listeners[event].push(listener);
    },
    start() {
      const limitMs = line ? OPEN_LINE_LIMIT_MS : START_LIMIT_MS;
      const limit = setTimeout(() => end(new Failure('no_answer')), limitMs);
      const online = new Promise<void>((resolve) => {
        reportStart = resolve;
      });
      entity
        .connect(service)
        .then(() => entity.open({ domain }))
        .catch((error) => end(readable(error)));
      return whileAlive(() => online).finally(() => clearTimeout(limit));
    },
    stop: () => end(new Failure('no_line')),
  };
}

/** The packages know only how to open one. */
function takeLine(entity: Client, line: WebSocket): void {
  const attach = entity._attachSocket.bind(entity);
  entity._attachSocket = (socket) => {
    if (line.readyState === line.OPEN) {
      socket.connect = () => {
        socket._attachSocket(line);
        queueMicrotask(() => socket.emit('connect'));
      };
    }
    attach(socket);
  };
}

/** An id that nobody could mean counts as none, wherever in the stanza it stands. */
function dropAbsurdIds(stanza: XmlElement): void {
  const elements = [stanza];
  for (const { attrs, children } of elements) {
    if (attrs.id && attrs.id.length > MAX_ID_LENGTH) delete attrs.id;
    for (const child of children) if (typeof child !== 'string') elements.push(child);
  }
}

function isSocketError(error: Error): boolean {
  return 'code' in error && error.code === 'ECONNERROR';
}

interface StanzaError extends Error {
  condition: string;
  type?: string;
  element: XmlElement;
}

function readable(error: Error): Error {
  if (isSocketError(error)) return new Failure('no_line');
  if (error.name === 'TimeoutError') return new Failure('no_answer');
  if (error.name !== 'StanzaError') return error;
  const { condition, type, element } = error as StanzaError;
  return new StanzaRefusal(condition, type === 'wait', error.message, element);
}

/** Servers write names in one form, however they were typed. */
function comparable(jid: string): string {
  return jid.normalize('NFKC').toLowerCase();
}
