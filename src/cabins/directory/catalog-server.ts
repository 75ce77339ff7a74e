import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { bytesToHex } from '../../common/bytes';
import { storedText } from '../../platform/stored-text';
import type { XmppClient } from '../../session/runtime';
import { StanzaRefusal } from '../../session/stanza-refusal';

const DEVICE_KEY = 'orvanta.room.catalogDevice';

/** Where storage is forbidden, the id lasts as long as the page. */
let unsavedId: string | null = null;

/** What the server keeps for this device, sealed; "" when it has nothing. */
export async function fetchServerCopy(client: XmppClient): Promise<string> {
  const empty = xml('catalog', { xmlns: namespace() });
  const iq = xml('iq', { type: 'get', id: newStanzaId('rcat') }, privateStorage(empty));
  try {
    const answer = await client.iqCaller.request(iq);
    const catalog = answer.getChild('query')?.getChild('catalog');
    return (catalog?.attrs.blob || catalog?.getText() || '').trim();
  } catch (error) {
    if (error instanceof StanzaRefusal && !error.isPassing) return '';
    throw error;
  }
}

export async function storeServerCopy(client: XmppClient, blob: string): Promise<void> {
  // Prosody forgets an element in which nothing stands, whatever its attributes.
  const catalog = xml('catalog', { xmlns: namespace(), blob }, 'v2');
  await client.iqCaller.request(
    xml('iq', { type: 'set', id: newStanzaId('rcats') }, privateStorage(catalog)),
  );
}

function privateStorage(content: XmlElement): XmlElement {
  return xml('query', { xmlns: NS.PRIVATE }, content);
}

/** Each device has a copy of its own, because only it has the key. */
function namespace(): string {
  return `urn:orvanta:room:0:device:${deviceId()}:v2`;
}

function deviceId(): string {
  const stored = storedText.read(DEVICE_KEY) ?? unsavedId;
  if (stored && /^[0-9a-f]{16}$/.test(stored)) return stored;
  unsavedId = bytesToHex(crypto.getRandomValues(new Uint8Array(8)));
  storedText.write(DEVICE_KEY, unsavedId);
  return unsavedId;
}
