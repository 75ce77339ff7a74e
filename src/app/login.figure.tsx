import { createRoot } from 'react-dom/client';
import { beforeAll } from 'vitest';
import { page } from 'vitest/browser';
import { figure, timed } from '../../bench/figure';
import { useSession } from '../chats/store';
import { utf8ToBase64 } from '../common/bytes';
import { useSettings } from '../platform/settings';
import { disconnectXmpp } from '../session/connection';
import { LoginScreen } from '../session/login/LoginScreen';
import {
  householdAccounts,
  startServer,
  type TestAccount,
  type TestLink,
} from '../session/testing';
import { fillPlan } from './plan';

const CONTACTS = 200;
const LATENCY_MS = 100;

let mama: TestAccount;
let link: TestLink;

beforeAll(async () => {
  const server = await startServer();
  ({ mama } = await householdAccounts(server));
  const people = Array.from({ length: CONTACTS - 1 }, (_, index) => ({
    jid: `person${index}@${mama.domain}`,
  }));
  await server.addContacts(mama.user, people);
  link = await server.openLink({ latencyMs: LATENCY_MS });
  fillPlan();
});

figure('login', {
  value: () => pressTheButton(mama),
  baseline: () => timed(() => speakTheProtocol(mama, link.wsUrl)),
});

/** From the click to a store that knows every contact. */
async function pressTheButton({ user, password, domain }: TestAccount): Promise<number> {
  useSettings.setState({ xmppDomain: domain, xmppWsUrl: link.wsUrl });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(<LoginScreen />);
  await page.getByLabelText('Логин').fill(user);
  await page.getByLabelText('Пароль').fill(password);
  const button = page.getByRole('button', { name: 'Войти', exact: true }).element() as HTMLElement;
  const passedMs = await timed(async () => {
    const isFilled = contactsReach(CONTACTS);
    button.click();
    await isFilled;
  });
  root.unmount();
  await disconnectXmpp();
  useSession.getState().reset();
  return passedMs;
}

function contactsReach(count: number): Promise<void> {
  return new Promise((resolve) => {
    const unsubscribe = useSession.subscribe(({ contacts }) => {
      if (contacts.length < count) return;
      unsubscribe();
      resolve();
    });
  });
}

/** The fewest steps that lead to the roster, each sent as soon as the server allows it. */
async function speakTheProtocol({ user, password, domain }: TestAccount, url: string) {
  const socket = new WebSocket(url, 'xmpp');
  const hear = (ending: string) =>
    new Promise<void>((resolve) => {
      socket.onmessage = ({ data }) => {
        if (String(data).includes(ending)) resolve();
      };
    });
  const say = (text: string, ending: string) => {
    socket.send(text);
    return hear(ending);
  };
  await new Promise((resolve) => {
    socket.onopen = resolve;
  });
  const open = `<open xmlns="urn:ietf:params:xml:ns:xmpp-framing" to="${domain}" version="1.0"/>`;
  const secret = utf8ToBase64(`\0${user}\0${password}`);
  await say(open, '</stream:features>');
  await say(
    `<auth xmlns="urn:ietf:params:xml:ns:xmpp-sasl" mechanism="PLAIN">${secret}</auth>`,
    '<success',
  );
  await say(open, '</stream:features>');
  await say(
    '<iq xmlns="jabber:client" type="set" id="b"><bind xmlns="urn:ietf:params:xml:ns:xmpp-bind"/></iq>',
    '</iq>',
  );
  await say(
    '<iq xmlns="jabber:client" type="get" id="r"><query xmlns="jabber:iq:roster"/></iq>',
    '</iq>',
  );
  socket.close();
}
