import { beforeAll } from 'vitest';
import { figure, timed } from '../../bench/figure';
import { householdAccounts, startServer, type TestAccount } from '../session/testing';
import * as here from './testing/client';
import { openDeviceFrame } from './testing/frame';
import { writePlainly } from './testing/plain-call';

let mama: TestAccount;
let caller: typeof here;

beforeAll(async () => {
  const accounts = await householdAccounts(await startServer({ turn: true }));
  mama = accounts.mama;
  here.startClient();
  here.becomeComputer();
  const { client } = await openDeviceFrame();
  await Promise.all([here.logIn(mama), client.logIn(accounts.papa)]);
  caller = client;
  await until(caller.useLinkBook, ({ devices }) => devices.length > 0);
});

/** Nobody may begin more often within a minute. */
figure('link.open', { rounds: 3, value: openDesk, baseline: () => timed(writePlainly) });

/** From the caller's press to the first text that they read, when the other one agrees at once. */
async function openDesk(): Promise<number> {
  const passedMs = await timed(async () => {
    caller.link.startLinkWith(mama.jid);
    await until(here.useLinkSession, ({ phase }) => phase === 'in');
    here.link.acceptLinkSession();
    void until(here.useDeskState, ({ open }) => open).then(() => here.link.sendDeskChat('Привет'));
    await until(caller.useDeskState, ({ chat }) => chat.length > 0);
  });
  await here.link.endLinkSession();
  await until(caller.useLinkSession, ({ phase }) => phase === 'idle');
  return passedMs;
}

interface Store<State> {
  getState(): State;
  subscribe(listener: (state: State) => void): () => void;
}

function until<State>(store: Store<State>, isSo: (state: State) => boolean): Promise<void> {
  return new Promise((resolve) => {
    const look = () => {
      if (!isSo(store.getState())) return;
      stop();
      resolve();
    };
    const stop = store.subscribe(look);
    look();
  });
}
