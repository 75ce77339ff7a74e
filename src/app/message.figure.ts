import { beforeAll } from 'vitest';
import { figure, timed } from '../../bench/figure';
import { xml } from '../chats/stanza';
import type { XmppClient } from '../session/client';
import { connectPeer, householdAccounts } from '../session/testing';
import { drawAgain, nextFrame, preparePage } from '../ui/messages/household.fixture';
import { openChat } from '../ui/parts/chat-view';
import { logIn, startClient } from './testing/client';
import { openClientFrame } from './testing/frame';

let send: (text: string) => Promise<unknown>;
let sendBare: (text: string) => Promise<unknown>;
let count = 0;

beforeAll(async () => {
  await preparePage();
  startClient();
  const [{ mama, papa }, bare] = await Promise.all([householdAccounts(), householdAccounts()]);
  const { client } = await openClientFrame();
  await Promise.all([logIn(papa), client.logIn(mama)]);
  openChat(mama.jid);
  drawAgain();
  send = (text) => client.sendChatMessage(papa.jid, text);
  // The first message also makes the session.
  await seeNext(send);

  const sender = await connectPeer(bare.mama);
  showTexts(await connectPeer(bare.papa));
  sendBare = (text) =>
    sender.send(xml('message', { type: 'chat', to: bare.papa.jid }, xml('body', null, text)));
}, 120_000);

/** From "sent here" to "seen there", held against the same text between two bare connections. */
figure('message.seen', {
  rounds: 21,
  value: () => timed(() => seeNext(send)),
  baseline: () => timed(() => seeNext(sendBare)),
});

async function seeNext(write: (text: string) => Promise<unknown>): Promise<void> {
  const text = `Ужин в семь, захвати хлеб ${++count}`;
  const sending = write(text);
  while (!document.body.textContent?.includes(text)) await nextFrame();
  await sending;
}

/** The least that a reader can do with a message. */
function showTexts(reader: XmppClient): void {
  const page = document.body.appendChild(document.createElement('div'));
  reader.on('stanza', (stanza) => page.append(stanza.getChildText('body') ?? ''));
}
