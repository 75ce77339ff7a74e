// The XMPP packages ship without types. Only what this folder uses is described here.

declare module '@xmpp/xml' {
  import type { XmlElement } from './stanza';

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
