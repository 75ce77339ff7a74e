/*
 * Tests calls between this page, which plays papa's phone, and a second client in a frame. A fake
 * phone plugin records what the app asks of it and hands over what was pressed on the notice. The
 * tests then watch the state of the call on both sides, since a press counts only when the other
 * side notices it too. They also cover phones that lack or refuse these services, and the stanza
 * that asks a gateway to wake somebody.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { setAndroidCallSound } from '../alerts/sounds';
import { startPhone } from '../bridge/testing/phone';
import { followCallIntents } from '../calls/android/call-intents';
import { clearCallNotification } from '../calls/android/call-notice';
import type { CallSession } from '../calls/types';
import { notePhoneCamera } from '../media/own/phone';
import { BuildConfig } from '../platform/build';
import { lockScreen } from '../platform/lock-screen';
import { connectPeer, householdAccounts, startServer } from '../session/testing';
import { callController, leave, logIn, startClient } from './testing/client';
import { openClientFrame } from './testing/frame';

/**
 * Just the part that reach needs, so this page and the client in the frame can be passed alike.
 */
type Client = Pick<typeof import('./testing/client'), 'callController'>;
type Intent = { action?: string; sid?: string; from?: string };

const LIMIT = { timeout: 20_000 };
const here: Client = { callController };
/**
 * Both do nothing until a test replaces them, so the teardown can call them after any test.
 */
let stop = () => {};
let stopPhone = () => {};

beforeEach(startClient);

afterEach(async () => {
  stop();
  await leave();
  stopPhone();
  // The build's settings are shared by the tests, so a gateway set in one would be asked in the
  // next.
  BuildConfig.pushGateway = '';
});

/** Papa's phone is this page; mama calls from another one. */
async function twoPeople() {
  const { mama, papa, stranger } = await householdAccounts(await startServer());
  // The controller belongs to its page, and here it is papa's, so the caller needs a page of its
  // own.
  const { client } = await openClientFrame();
  await Promise.all([logIn(papa), client.logIn(mama)]);
  return { mama, papa, stranger, caller: client };
}

/** What the phone's own code does, with a record of what it was asked. */
function installPhone() {
  let intent: Intent = {};
  const phone = {
    appCovered: () => ({ covered: true }),
    showIncomingCall: vi.fn(),
    hideIncomingCall: vi.fn(),
    // A press is handed out once: the next question gets an empty intent, so one press cannot act
    // on two calls.
    takeCallAction() {
      const taken = intent;
      intent = {};
      return taken;
    },
  };
  stopPhone = startPhone({ KeepAlive: phone }).stop;
  const press = (pressed: Intent) => {
    intent = pressed;
  };
  // The copy holds the same mock functions as the plugin, so the calls the app makes can be
  // checked on it.
  return { ...phone, press };
}

/**
 * An undefined state waits until there is no call at all.
 */
async function reach(client: Client, state: CallSession['state'] | undefined): Promise<void> {
  await vi.waitFor(() => expect(client.callController.current?.state).toBe(state), LIMIT);
}

it('answers the call whose notice was pressed before the phone had a line', async () => {
  const { mama, papa, caller } = await twoPeople();
  // Papa's page goes offline first, so that the call starts while this phone has no line.
  await leave();
  // The server keeps nothing for the phone while another device takes it.
  const tablet = await connectPeer(papa, 'tablet');
  await caller.callController.startOutgoing(papa.jid, ['audio']);
  const phone = installPhone();
  phone.press({ action: 'accept', sid: caller.callController.current?.id, from: mama.jid });
  // The press is already there when the app starts to listen, and the login comes later still. The
  // intent has to be kept until the call itself arrives.
  stop = followCallIntents();
  await logIn(papa);
  await Promise.all([reach(here, 'active'), reach(caller, 'active')]);
  expect(phone.hideIncomingCall).toHaveBeenCalled();
  await tablet.stop();
});

it('does without a phone that refuses all this, or has none of it', async () => {
  // First both plugins are there but have no methods, then there are no plugins at all. Nothing
  // here may throw.
  for (const plugins of [{ KeepAlive: {}, CallAudio: {} }, {}]) {
    const phone = startPhone(plugins);
    stop = followCallIntents();
    clearCallNotification();
    notePhoneCamera(true);
    notePhoneCamera(false);
    setAndroidCallSound('call-beacon');
    lockScreen.exit();
    expect(await lockScreen.isOver()).toBe(false);
    stop();
    phone.stop();
  }
});

/**
 * These reject instead of being absent, which is the other way for the phone's own service to
 * fail.
 */
const REFUSING = {
  showIncomingCall: () => Promise.reject(new Error('no')),
  showMessageNotification: () => Promise.reject(new Error('no')),
};
it.each([
  ['has no service of its own', {}],
  ['has one that refuses', { KeepAlive: REFUSING }],
])('shows who calls also where the app %s', async (_, own) => {
  const { papa, caller } = await twoPeople();
  const [schedule, cancel] = [vi.fn(), vi.fn()];
  stopPhone = startPhone({ ...own, LocalNotifications: { schedule, cancel } }).stop;
  // The test page is in front, so it has to pretend that nobody is looking at it.
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  stop = followCallIntents();
  await caller.callController.startOutgoing(papa.jid, ['audio']);
  const notice = { id: 990_001, title: 'Мама', body: 'Входящий звонок' };
  await vi.waitFor(
    () =>
      expect(schedule).toHaveBeenCalledWith({ notifications: [expect.objectContaining(notice)] }),
    LIMIT,
  );
  // Forgets what was cancelled earlier, so that only the end of the call can satisfy the next
  // check.
  cancel.mockClear();
  await caller.callController.hangup();
  await vi.waitFor(() => expect(cancel).toHaveBeenCalled(), LIMIT);
  // Whoever comes back to the phone sees that somebody has called.
  const missed = { title: 'Мама', body: '📞 Пропущенный звонок' };
  await vi.waitFor(
    () =>
      expect(schedule).toHaveBeenCalledWith({ notifications: [expect.objectContaining(missed)] }),
    LIMIT,
  );
  hidden.mockRestore();
});

it('shows who calls, and obeys what is pressed there for this call alone', async () => {
  const { mama, papa, stranger, caller } = await twoPeople();
  const phone = installPhone();
  stop = followCallIntents();
  const call = async () => {
    await caller.callController.startOutgoing(papa.jid, ['audio']);
    await reach(here, 'ringing');
    return callController.current?.id ?? '';
  };
  const sid = await call();
  const notice = { from: mama.jid, name: 'Мама', video: false, sid };
  await vi.waitFor(() => expect(phone.showIncomingCall).toHaveBeenCalledWith(notice));
  // This press names another call and another person, so it must not touch the one that rings.
  phone.press({ action: 'decline', sid: 'another', from: stranger.jid });
  // That nothing happens can only be seen after a while: the app gets time to fetch the press, and
  // the call must still be ringing.
  await new Promise((resolve) => setTimeout(resolve, 1200));
  expect(callController.current?.state).toBe('ringing');
  phone.press({ action: 'decline', sid, from: mama.jid });
  // The caller's side has lost the call too, so the refusal has really gone out.
  await reach(caller, undefined);

  // The phone has slept over it, and nobody has waited so long.
  await call();
  // Sets the clock 50.001 seconds ahead and holds it there. The event after it stands for the
  // phone waking up and makes the app look at the time.
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 50_001);
  document.dispatchEvent(new Event('visibilitychange'));
  await reach(here, undefined);
  now.mockRestore();
  // The call has gone on this side only by the clock, so the caller ends it as well before the
  // next one.
  await caller.callController.hangup();

  await call();
  // An intent that names neither call nor person is taken for the call at hand.
  phone.press({ action: 'accept' });
  await reach(caller, 'active');
  // Once the call is active, neither a refusal without a name nor one meant for another call may
  // end it.
  for (const intent of [{}, { sid: 'second', from: stranger.jid }]) {
    phone.press({ action: 'decline', ...intent });
    window.dispatchEvent(new CustomEvent('orvanta-call-decline'));
    await new Promise((resolve) => setTimeout(resolve, 300));
  }
  expect(callController.current?.state).toBe('active');
});

it('asks the gateway of the build, and no other, to wake whoever is called', async () => {
  const { mama, papa, stranger, caller } = await twoPeople();
  void caller;
  const gateway = await connectPeer(stranger, 'gateway');
  const heard: string[] = [];
  gateway.on('stanza', (stanza) => heard.push(stanza.toString()));
  // Full address with the resource, set before the call starts, since the request goes out with
  // it.
  BuildConfig.pushGateway = `${stranger.jid}/gateway`;
  await callController.startOutgoing(mama.jid, ['audio', 'video']);
  const { id } = callController.current ?? {};
  // The stanzas are joined, so it does not matter which of them carries the request. The order of
  // the elements and the comma between the media do matter.
  await vi.waitFor(() =>
    expect(heard.join()).toContain(
      `<to>${mama.jid}</to><from>${papa.jid}</from><sid>${id}</sid><media>audio,video</media>`,
    ),
  );
  await callController.hangup();
  await gateway.stop();
});
