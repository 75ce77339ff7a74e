/*
 * Lets the app talk to a second client that builds its own stanzas and does its own encryption, so
 * that a mistake made alike in sending and receiving cannot hide. The other client publishes a
 * device and its keys, then the app logs in, and two rounds of message and answer follow. Writing
 * seals the text with a fresh key and that key with the device's session; reading goes the same
 * way back. Incoming encrypted messages wait in a queue between the listener and the reader.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { parseXml, type XmlElement } from '../chats/stanza';
import { base64ToBytes, bytesToBase64 } from '../common/bytes';
import { connectPeer, householdAccounts, type TestAccount } from '../session/testing';
import { makeReferenceDevice } from '../worker/testing/devices';
import { leave, logIn, messagesWith, sendChatMessage, startClient } from './testing/client';

const NS = 'eu.siacs.conversations.axolotl';
/**
 * The same number stands in the published device list, in the name of the bundle's node, in the
 * header of what is sent, and in the key that is looked for on receipt.
 */
const DEVICE = 7;
const LIMIT = { timeout: 30_000 };

afterEach(leave);

it('understands a client of other makers, and is understood by it', async () => {
  const { mama, papa } = await householdAccounts();
  // The device and its bundle are published before this returns, so the app can find both when it
  // logs in.
  const other = await makeOtherClient(papa, mama.jid);
  startClient();
  await logIn(mama);
  // The first round opens the session. The second shows that it goes on working after messages
  // have passed both ways.
  for (const text of ['Привет', 'Как дела?']) {
    await other.write(text);
    const last = () => messagesWith(papa).at(-1);
    await vi.waitFor(() => expect(last()).toMatchObject({ body: text, encrypted: true }), LIMIT);
    await sendChatMessage(papa.jid, `${text} – да`);
    expect(await other.read()).toBe(`${text} – да`);
  }
  await other.stop();
});

/** Shares nothing with our encryption: another protocol core, the browser's cipher, plain XML. */
async function makeOtherClient(account: TestAccount, peer: string) {
  const client = await connectPeer(account, 'other');
  const device = await makeReferenceDevice(account.jid, peer);
  // The oldest message is at the front: the listener adds at the end, and read takes from the
  // start.
  const heard: Document[] = [];
  client.on('stanza', (stanza) => {
    // The stanza is turned back into text and parsed by the browser, so the checks do not lean on
    // the library's own tree.
    const message = new DOMParser().parseFromString(String(stanza), 'text/xml');
    if (message.querySelector('message > encrypted')) heard.push(message);
  });
  // The caller adds the id and matches the answer to it. An error from the server rejects, so a
  // failed publication ends the test here.
  const ask = async (text: string) => {
    const answer = await client.iqCaller.request(parse(text));
    return new DOMParser().parseFromString(String(answer), 'text/xml');
  };
  const publish = (node: string, content: string) =>
    ask(
      `<iq type="set"><pubsub xmlns="http://jabber.org/protocol/pubsub"><publish node="${node}">
        <item id="current">${content}</item></publish></pubsub></iq>`,
    );
  // Publishing names no recipient and so goes to the own account; fetching has to name the peer.
  const fetchItems = (node: string) =>
    ask(
      `<iq type="get" to="${peer}"><pubsub xmlns="http://jabber.org/protocol/pubsub">
        <items node="${node}"/></pubsub></iq>`,
    );

  const { identityKey, signedPreKey, preKey } = await device.bundle();
  await publish(`${NS}.devicelist`, `<list xmlns="${NS}"><device id="${DEVICE}"/></list>`);
  await publish(
    `${NS}.bundles:${DEVICE}`,
    `<bundle xmlns="${NS}">
      <signedPreKeyPublic signedPreKeyId="${signedPreKey.keyId}">${signedPreKey.publicKey}</signedPreKeyPublic>
      <signedPreKeySignature>${signedPreKey.signature}</signedPreKeySignature>
      <identityKey>${identityKey}</identityKey>
      <prekeys><preKeyPublic preKeyId="${preKey?.keyId}">${preKey?.publicKey}</preKeyPublic></prekeys>
    </bundle>`,
  );

  /** Starts a session with the peer's only device, from what the peer has published. */
  async function meetPeer(): Promise<string> {
    const list = await fetchItems(`${NS}.devicelist`);
    const id = list.querySelector('list > device')?.getAttribute('id') ?? '';
    const bundle = await fetchItems(`${NS}.bundles:${id}`);
    const text = (selector: string) => bundle.querySelector(selector)?.textContent ?? '';
    // Like the texts, the numbers come from the first match, so an id and its key belong together
    // even if the peer offers many one-time keys.
    const number = (selector: string, name: string) =>
      Number(bundle.querySelector(selector)?.getAttribute(name));
    await device.meet({
      identityKey: text('identityKey'),
      signedPreKey: {
        keyId: number('signedPreKeyPublic', 'signedPreKeyId'),
        publicKey: text('signedPreKeyPublic'),
        signature: text('signedPreKeySignature'),
      },
      preKey: {
        keyId: number('preKeyPublic', 'preKeyId'),
        publicKey: text('preKeyPublic'),
      },
    });
    return id;
  }

  let peerDevice = '';
  return {
    async write(text: string): Promise<void> {
      // The app logs in only after this client is made, so its keys are fetched with the first
      // message. The id is then kept, and later messages go on in the same session.
      peerDevice ||= await meetPeer();
      // A new pair for every message: 16 bytes of key and 12 of initialization vector. AES-GCM
      // must not see the same pair twice.
      const [key, iv] = [16, 12].map((length) => crypto.getRandomValues(new Uint8Array(length)));
      if (!key || !iv) throw new Error('no random bytes');
      const cipher = await crypto.subtle.importKey('raw', key, 'AES-GCM', false, ['encrypt']);
      const content = new TextEncoder().encode(text);
      // The result is the ciphertext with the 16-byte tag behind it. «Привет» is 12 bytes in
      // UTF-8, so 28 come out here.
      const sealed = new Uint8Array(
        await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, cipher, content),
      );
      // The tag travels with the key and not with the payload: 16 and 16 make 32 bytes for the
      // device to seal. For «Привет» the payload keeps the first 12 bytes.
      const { prekey, bodyB64 } = await device.seal(new Uint8Array([...key, ...sealed.slice(-16)]));
      await client.send(
        parse(
          `<message type="chat" to="${peer}"><encrypted xmlns="${NS}"><header sid="${DEVICE}">
            <key rid="${peerDevice}"${prekey ? ' prekey="true"' : ''}>${bodyB64}</key>
            <iv>${bytesToBase64(iv)}</iv></header>
            <payload>${bytesToBase64(sealed.slice(0, -16))}</payload></encrypted></message>`,
        ),
      );
    },

    async read(): Promise<string> {
      await vi.waitFor(() => expect(heard).not.toHaveLength(0), LIMIT);
      const message = heard.shift();
      const bytes = (selector: string) =>
        base64ToBytes(message?.querySelector(selector)?.textContent ?? '');
      // A message may carry one key for each device, and only the one addressed to this device can
      // be opened here.
      const sealedKey = message?.querySelector(`key[rid="${DEVICE}"]`);
      const opened = await device.open({
        prekey: sealedKey?.getAttribute('prekey') === 'true',
        bodyB64: sealedKey?.textContent ?? '',
      });
      // The reverse of write: the first 16 bytes are the key, and what follows is the tag.
      const key = opened.slice(0, 16);
      const cipher = await crypto.subtle.importKey('raw', key, 'AES-GCM', false, ['decrypt']);
      // Web Crypto expects the tag right behind the ciphertext, so it is put back there.
      const content = new Uint8Array([...bytes('payload'), ...opened.slice(16)]);
      const algorithm = { name: 'AES-GCM', iv: bytes('header > iv') };
      // Decryption rejects if the tag does not fit, so altered content gives an error and not a
      // wrong text.
      return new TextDecoder().decode(await crypto.subtle.decrypt(algorithm, cipher, content));
    },

    stop: () => client.stop(),
  };
}

function parse(text: string): XmlElement {
  // Stops at once on text that cannot be parsed, before anything is sent.
  const element = parseXml(text);
  if (!element) throw new Error('not XML');
  return element;
}
