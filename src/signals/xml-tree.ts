import { type XmlElement, xml } from '../chats/stanza';
import { isRecord } from '../common/record';
import { Failure } from '../platform/failure';

const MAX_ELEMENTS = 4000;
const MAX_DEPTH = 32;
const XML_NAME = /^[A-Za-z_][A-Za-z0-9_.:-]*$/;

/** An XML element as it travels inside a sealed text. */
export interface XmlTree {
  name: string;
  attrs: Record<string, string>;
  children: (XmlTree | string)[];
}

export function writeTree(root: XmlElement): XmlTree {
  let elements = 0;

  function write(element: XmlElement, depth: number): XmlTree {
    elements += 1;
    if (elements > MAX_ELEMENTS || depth > MAX_DEPTH) throw refused('Call signal is too large');
    if (!XML_NAME.test(element.name)) throw refused('Invalid call element');
    return {
      name: element.name,
      attrs: readAttributes(element.attrs, 'Invalid call attribute'),
      children: element.children.map((child) =>
        typeof child === 'string' ? child : write(child, depth + 1),
      ),
    };
  }

  return write(root, 0);
}

/** Fails on anything that `writeTree` would not have written. */
export function buildElement(root: unknown): XmlElement {
  let elements = 0;

  function build(tree: unknown, depth: number): XmlElement {
    elements += 1;
    if (elements > MAX_ELEMENTS || depth > MAX_DEPTH || !isRecord(tree)) {
      throw refused('Invalid encrypted call tree');
    }
    const { name, attrs, children } = tree;
    const isNamed = typeof name === 'string' && XML_NAME.test(name);
    if (!isNamed || !isRecord(attrs) || !Array.isArray(children)) {
      throw refused('Invalid encrypted call element');
    }
    return xml(
      name,
      readAttributes(attrs, 'Invalid encrypted call attribute'),
      ...children.map((child) => (typeof child === 'string' ? child : build(child, depth + 1))),
    );
  }

  return build(root, 0);
}

function readAttributes(attrs: Record<string, unknown>, failure: string): Record<string, string> {
  // "__proto__" is a lawful attribute name, and must not reach the prototype.
  const read: Record<string, string> = Object.create(null);
  for (const [name, value] of Object.entries(attrs)) {
    if (!XML_NAME.test(name) || typeof value !== 'string') throw refused(failure);
    read[name] = value;
  }
  return read;
}

/** The words are for the log. */
function refused(why: string): Failure {
  return new Failure('call_not_sealed', '', why);
}
