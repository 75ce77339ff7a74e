const REDACTED = '[redacted]';
const PRIVATE_ELEMENTS = [
  'body',
  'secret',
  'password',
  'identityKey',
  'preKeyPublic',
  'signedPreKeyPublic',
];
const PRIVATE_KEYS = new Set(
  (
    'body bodyB64 keyBody plaintext text content caption replyToBody payload head tail xml xmlStr sdp ' +
    'candidate candidates pass pwd ufrag token secret credential authorization privKey privateKey ' +
    'pubKey identityKeyPair key keyB64 keyAndTag keyMaterialB64 snapshot name filename label url ' +
    'aesgcm https'
  )
    .toLowerCase()
    .split(' '),
);
const LINK = /\b(?:https?|aesgcm|blob):\/\/[^\s<>"']*/gi;
const LONG_HEX = /\b[0-9a-f]{64,}\b/gi;
/** In an address "bot" stands right before it. */
const BOT_TOKEN = /(?<!\d)\d{8,}:[\w-]{30,}/g;
const SECRET_PAIR =
  /("?(?:passwordPlain|passwordEnc|password|pass|token|secret|privKey|keyB64|keyMaterialB64)"? *[:=] *)(?:"(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'|[^\s,;}]+)/gi;

/** Takes message bodies, keys, passwords, tokens and private links out of a text. */
export function redactLogText(text: string): string {
  return replaceElements(
    redactSecretElements(text),
    PRIVATE_ELEMENTS,
    (name) => `<${name}>${REDACTED}</${name}>`,
  )
    .replace(LINK, '[private URL]')
    .replace(LONG_HEX, '[redacted key]')
    .replace(BOT_TOKEN, '[redacted token]')
    .replace(SECRET_PAIR, `$1${REDACTED}`);
}

/**
 * The first of these steps alone, for a log of whole stanzas.
 *
 * @public
 */
export function redactSecretElements(text: string): string {
  return replaceElements(text, ['secret'], () => '<secret>***</secret>');
}

/** The same for plain data: members whose key names something private lose their whole value. */
export function redactLogData(value: unknown): unknown {
  if (typeof value === 'string') return redactLogText(value);
  if (Array.isArray(value)) return value.map(redactLogData);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [
      key,
      isPrivateMember(key, member) ? REDACTED : redactLogData(member),
    ]),
  );
}

function isPrivateMember(key: string, value: unknown): boolean {
  if (key === 'name' && typeof value === 'string' && /^[A-Za-z]+Error$/.test(value)) return false;
  const lower = key.toLowerCase();
  return PRIVATE_KEYS.has(lower) || lower.startsWith('password') || lower.endsWith('url');
}

/**
 * Replaces whole elements up to the nearest closing tag. A scan by hand, because a pattern looks
 * for the closing tag anew from each start tag, which takes seconds on a long broken stanza.
 */
function replaceElements(
  text: string,
  names: readonly string[],
  replacement: (nameAsWritten: string) => string,
): string {
  const startTag = new RegExp(`<(${names.join('|')})(?=[\\s/>])`, 'gi');
  const unclosed = new Set<string>();
  let result = '';
  let copiedTo = 0;
  let tagEnd = -1;
  for (let start = startTag.exec(text); start; start = startTag.exec(text)) {
    if (tagEnd < start.index) tagEnd = text.indexOf('>', start.index);
    if (tagEnd < 0) break;
    const name = start[1] ?? '';
    const isEmptyElement = text[tagEnd - 1] === '/';
    if (isEmptyElement || unclosed.has(name.toLowerCase())) continue;
    const endTag = new RegExp(`</${name}\\s*>`, 'gi');
    endTag.lastIndex = tagEnd;
    if (!endTag.test(text)) {
      unclosed.add(name.toLowerCase());
      continue;
    }
    result += text.slice(copiedTo, start.index) + replacement(name);
    copiedTo = endTag.lastIndex;
    startTag.lastIndex = copiedTo;
  }
  return result + text.slice(copiedTo);
}
