// The XMPP packages ship without types. Only what this folder uses is described here.

declare module '@xmpp/xml' {
  import type { XmlElement } from '../chats/stanza';

  export class Parser {
    on(event: 'start' | 'element' | 'end', listener: (element: XmlElement) => void): void;
    on(event: 'error', listener: (error: Error) => void): void;
    write(text: string): void;
  }

  export default function xml(
    name: string,
    attrs: Record<string, string>,
    ...children: (XmlElement | string)[]
  ): XmlElement;
}

declare module '@xmpp/client-core' {
  import type { XmlElement } from '../chats/stanza';

  interface ClientEvents {
    error: Error;
    /** The socket is closed. Comes again when a closed client is stopped. */
    disconnect: unknown;
    /** Every incoming message, presence and IQ. */
    stanza: XmlElement;
    /** Everything else that arrives on the stream. */
    nonza: XmlElement;
  }

  interface Socket {
    connect(service: string): void;
    emit(event: 'connect'): void;
    _attachSocket(line: WebSocket): void;
  }

  export class Client {
    constructor(options: { service: string; domain: string });
    /** How long opening and closing the stream may take, each. */
    timeout: number;
    readonly jid: { toString(): string } | null;
    on<Name extends keyof ClientEvents>(
      event: Name,
      listener: (value: ClientEvents[Name]) => void,
    ): void;
    off<Name extends keyof ClientEvents>(
      event: Name,
      listener: (value: ClientEvents[Name]) => void,
    ): void;
    emit(event: 'error', error: Error): void;
    connect(service: string): Promise<unknown>;
    open(options: { domain: string }): Promise<unknown>;
    restart(): Promise<unknown>;
    send(element: XmlElement): Promise<void>;
    stop(): Promise<unknown>;
    /** Everything that leaves goes through here, as its final text. */
    write(text: string): Promise<void>;
    _attachSocket(socket: Socket): void;
    _onElement(element: XmlElement): void;
    _onSeeOtherHost(error: Error): void;
  }
}

declare module '@xmpp/websocket' {
  import type { Client } from '@xmpp/client-core';

  export default function websocket(parts: { entity: Client }): void;
}

declare module '@xmpp/middleware' {
  import type { Client } from '@xmpp/client-core';
  import type { XmlElement } from '../chats/stanza';

  type Answer = XmlElement | undefined;

  export interface Middleware {
    /** Whatever the handler gives is sent as the answer. Earlier ones stand around the later ones. */
    use(handler: (context: unknown, next: () => Promise<Answer>) => Promise<Answer>): void;
  }

  export default function middleware(parts: { entity: Client }): Middleware;
}

declare module '@xmpp/stream-features' {
  import type { Middleware } from '@xmpp/middleware';
  import type { XmlElement } from '../chats/stanza';

  export interface StreamFeatures {
    /** A feature that is registered earlier is negotiated around the later ones, by `next`. */
    use(
      name: string,
      xmlns: string,
      handler: (
        context: { stanza: XmlElement },
        next: () => Promise<unknown>,
        feature: XmlElement,
      ) => Promise<void>,
    ): void;
  }

  export default function streamFeatures(parts: { middleware: Middleware }): StreamFeatures;
}

declare module '@xmpp/stream-management' {
  import type { Client } from '@xmpp/client-core';
  import type { Middleware } from '@xmpp/middleware';
  import type { StreamFeatures } from '@xmpp/stream-features';
  import type { XmlElement } from '../chats/stanza';

  export default function streamManagement(parts: {
    streamFeatures: StreamFeatures;
    entity: Client;
    middleware: Middleware;
  }): {
    readonly enabled: boolean;
    readonly id: string;
    /** What the server hasn't taken yet. */
    readonly outbound_q: readonly { stanza: XmlElement }[];
    /** The server has taken this stanza. */
    on(event: 'ack', listener: (stanza: XmlElement) => void): void;
  };
}

declare module '@xmpp/iq/caller.js' {
  import type { Client } from '@xmpp/client-core';
  import type { Middleware } from '@xmpp/middleware';
  import type { XmlElement } from '../chats/stanza';

  export interface IqCaller {
    request(iq: XmlElement, timeoutMs: number): Promise<XmlElement>;
  }

  export default function iqCaller(parts: { middleware: Middleware; entity: Client }): IqCaller;
}

declare module '@xmpp/iq/callee.js' {
  import type { Client } from '@xmpp/client-core';
  import type { Middleware } from '@xmpp/middleware';
  import type { XmlElement } from '../chats/stanza';

  type Answer = XmlElement | true | undefined;
  type Register = (
    xmlns: string,
    name: string,
    handler: (context: { stanza: XmlElement }) => Answer | Promise<Answer>,
  ) => void;

  export default function iqCallee(parts: { middleware: Middleware; entity: Client }): {
    get: Register;
    set: Register;
  };
}

declare module '@xmpp/resource-binding' {
  import type { IqCaller } from '@xmpp/iq/caller.js';
  import type { StreamFeatures } from '@xmpp/stream-features';

  export default function resourceBinding(
    parts: { streamFeatures: StreamFeatures; iqCaller: IqCaller },
    resource: string,
  ): void;
}
