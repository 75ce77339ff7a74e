/*
 * Checks the status store together with the texts derived from it, then the countdown that
 * installs an update. The first half gives each test its own store with storage in memory and a
 * clock that counts calls. The second half works on the shared `useAppStatus`, fed by a substitute
 * host and a mounted component, so each of those tests has to call `finish` at its end. Intervals
 * are faked there, which lets seconds pass on command.
 */
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { installSubstitutes } from '../../bridge/bridge';
import type { UpdateState } from '../../common/bridge';
import { currentCall } from '../../platform/current-call';
import type { TextStorage } from '../../platform/stored-text';
import { createAppStatus, useAppStatus } from './store';
import {
  installUpdateNow,
  startUpdateDownload,
  useUpdateCountdownHost,
  watchHostUpdates,
} from './updates';
import { deriveStatus, statusExplanation, statusReportText, updateFailureText } from './view';

const REFUSED = 'Неверный логин или пароль';

/**
 * `make` can be called again on the same texts and clock, which plays the next run of the
 * application. `texted` shows each entry with its count.
 */
function makeStatus(stored: unknown = []) {
  const texts = new Map([['orvanta.status.journal', JSON.stringify(stored)]]);
  const storage: TextStorage = {
    read: (key) => texts.get(key) ?? null,
    write: (key, text) => Boolean(texts.set(key, text ?? '')),
  };
  // Months count from 0, so this is 9 May. Each reading moves the clock on by one millisecond,
  // which gives every note a time of its own that can be foretold.
  let time = Date.UTC(2026, 4, 9, 12);
  const make = () => createAppStatus(storage, () => time++);
  const status = make();
  const texted = () => status.getState().journal.map(({ text, count }) => `${text} ×${count}`);
  return { status, texted, make };
}

it('tells the first login of a run from a returned line, and counts what repeats', () => {
  const { status, texted, make } = makeStatus();
  const { setNet } = status.getState();
  setNet('connecting', false, null);
  setNet('online', false, null);
  setNet('reconnecting', false, null);
  // Connecting leaves no entry, so the two reconnecting notes around it stand next to each other
  // and are counted as ×2.
  setNet('connecting', false, null);
  setNet('reconnecting', false, null);
  setNet('online', false, null);
  // The connection state stays the same here; only the lost network makes the entry.
  setNet('online', true, null);
  setNet('error', true, 'нет ответа');
  const told = [
    'Вошли в сеть ×1',
    'Переподключаемся ×2',
    'Связь вернулась ×1',
    'Связь пропала ×1',
    'Ошибка связи: нет ответа ×1',
  ];
  expect(texted()).toEqual(told);

  // The new store has read the five stored entries but has not been online itself, so its first
  // login is told as a login and not as a return.
  const nextRun = make();
  nextRun.getState().setNet('online', false, null);
  expect(nextRun.getState().journal).toHaveLength(told.length + 1);
  expect(nextRun.getState().journal.at(-1)?.text).toBe('Вошли в сеть');
});

it('keeps what is readable of a stored journal, and a long text short', () => {
  // Only the first entry is readable, and its missing count becomes 1.
  const { status } = makeStatus([{ at: 1, kind: 'net', text: 'было' }, { at: '2' }, null, 7]);
  expect(status.getState().journal).toEqual([{ at: 1, kind: 'net', text: 'было', count: 1 }]);
  status.getState().note('check', 'я'.repeat(250));
  expect(status.getState().journal.at(-1)?.text).toBe(`${'я'.repeat(199)}…`);
  // Each number differs from the one before, so nothing is merged and the limit of 200 is reached.
  for (let i = 0; i < 300; i++) status.getState().note('check', String(i));
  expect(status.getState().journal).toHaveLength(200);
});

it('asks a person only when nothing else helps', () => {
  const { status, texted } = makeStatus();
  const state = () => deriveStatus(status.getState()).state;
  // The same refusal asks for a person in the error state but not while reconnecting. Another
  // error text with the network down is merely offline.
  const cases = [
    ['error', true, REFUSED, 'human'],
    ['reconnecting', false, REFUSED, 'connecting'],
    ['error', true, 'нет ответа', 'offline'],
    ['connecting', false, null, 'connecting'],
    ['online', false, null, 'ok'],
  ] as const;
  for (const [conn, down, error, expected] of cases) {
    status.getState().setNet(conn, down, error);
    expect(state()).toBe(expected);
  }
  const asked = 'Сервер не принял логин или пароль. Нужно войти заново. ×1';
  // The refusal is passed in twice, but the request to log in again is noted once.
  expect(texted().filter((text) => text === asked)).toHaveLength(1);

  status.getState().setKeysProblem('Нет ключей');
  expect(deriveStatus(status.getState())).toMatchObject({ state: 'human', human: 'Нет ключей' });
  // While the line is being restored, that is shown before the problem with the keys, which is
  // still set.
  status.getState().setNet('reconnecting', false, null);
  expect(state()).toBe('connecting');
  status.getState().setNet('online', false, null);
  status.getState().setKeysProblem(null);
  expect(state()).toBe('ok');

  // An error whose message asks for a permission needs a person, and no failure text is given for
  // it.
  status.getState().setUpdate({ status: 'error', message: 'Нужно разрешить установку' });
  expect(state()).toBe('human');
  expect(updateFailureText(status.getState().update, null)).toBeNull();
});

it('keeps offering a downloaded version through checks and failures', () => {
  const { status, texted } = makeStatus();
  const { setNet, setUpdate } = status.getState();
  setNet('online', false, null);
  const view = () => deriveStatus(status.getState());
  setUpdate({ status: 'downloading', version: '0.7.0', percent: 40 });
  expect(statusExplanation(view())).toBe('Качаем версию 0.7.0: 40%.');
  setUpdate({ status: 'downloading', version: '0.7.0', percent: 80 });
  setUpdate({ status: 'ready', version: '0.7.0' });
  // A later check has no version of its own and must not hide the one already downloaded.
  setUpdate({ status: 'checking' });
  expect(view()).toMatchObject({ state: 'update', update: { phase: 'ready', version: '0.7.0' } });
  // The full stop and space at the end are deliberate: the shown sentence must not get a second
  // full stop, while the journal keeps the message as it came.
  const failure: UpdateState = { status: 'error', message: 'нет места. ' };
  setUpdate(failure);
  setUpdate({ status: 'checking' });
  // The check in between leaves no entry, so the second failure is compared with the first and
  // adds nothing.
  setUpdate(failure);
  expect(view().update).toEqual({ phase: 'ready', version: '0.7.0', percent: 100, web: false });
  expect(updateFailureText(failure, '0.7.0')).toBeNull();
  expect(updateFailureText(failure, null)).toBe(
    'Не получилось обновиться: нет места. Повторим сами.',
  );
  // This message already speaks of a retry, so that sentence isn't added again.
  const timed: UpdateState = { ...failure, message: 'Нет места. Повторим сами через 2 мин' };
  expect(updateFailureText(timed, null)).toBe(`Не получилось обновиться: ${timed.message}.`);
  // Leaves out the login. The second progress report, at 80%, has no line either.
  expect(texted().slice(1)).toEqual([
    'Качаем версию 0.7.0 ×1',
    'Версия 0.7.0 скачана ×1',
    'Обновление: нет места.  ×1',
  ]);
});

it('writes a report that can be read without the application', () => {
  const { status } = makeStatus();
  status.getState().setNet('online', false, null);
  status.getState().note('check', 'Сервер отвечает');
  status.getState().note('check', 'Сервер отвечает');
  const { journal } = status.getState();
  // The repeated note carries the time of its second call: the login took .000, the first note
  // .001 and the second .002.
  expect(statusReportText(deriveStatus(status.getState()), journal, 'Проверка связи')).toBe(
    [
      'Статус: Всё в порядке',
      'Связь есть, ничего делать не нужно.',
      '',
      'Журнал:',
      '2026-05-09T12:00:00.000Z [net] Вошли в сеть',
      '2026-05-09T12:00:00.002Z [check] Сервер отвечает ×2',
      '',
      'Проверка связи',
    ].join('\n'),
  );
});

function CountdownView() {
  useUpdateCountdownHost();
  return null;
}

/** A host that downloads at once, and a panel that can show the countdown. */
function makeUpdater() {
  // Does nothing until the watcher subscribes and its listener takes this place. The returned
  // `tell` looks the variable up at each call, so it reaches that listener.
  let tell: (update: UpdateState) => void = () => {};
  const updateInstall = vi.fn(async () => ({ ok: true as const }));
  installSubstitutes({
    updateGetState: async () => ({ status: 'available', version: '0.7.0' }),
    onUpdateState(listener) {
      tell = listener;
      return () => {};
    },
    updateDownload: async () => ({ ok: true }),
    updateInstall,
  });
  const stop = watchHostUpdates();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  // Renders before going on, so that the countdown has its host when a test reports a version as
  // ready.
  flushSync(() => root.render(<CountdownView />));
  const countdown = () => useAppStatus.getState().countdown;
  const finish = () => {
    stop();
    root.unmount();
  };
  return { tell: (update: UpdateState) => tell(update), updateInstall, countdown, finish };
}

const READY: UpdateState = { status: 'ready', version: '0.7.0' };

beforeEach(() => {
  // Only intervals are faked; `setTimeout` and the promises go on as usual.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
});

afterEach(() => {
  vi.useRealTimers();
  installSubstitutes({});
});

it('installs after a countdown that somebody asked for and sees', async () => {
  const { tell, updateInstall, countdown, finish } = makeUpdater();
  // The first state arrives through a promise. Waiting for it keeps it from landing among the
  // states told below.
  await vi.waitFor(() => expect(useAppStatus.getState().update.status).toBe('available'));
  tell(READY);
  // Nobody has asked for this download, so being ready starts no countdown.
  expect(countdown()).toBeNull();

  await startUpdateDownload();
  tell(READY);
  // Starts at 5 and loses one each second: 1 is left after four, and the fifth installs and clears
  // it.
  expect(countdown()).toBe(5);
  vi.advanceTimersByTime(4000);
  expect(countdown()).toBe(1);
  expect(updateInstall).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1000);
  expect(updateInstall).toHaveBeenCalledOnce();
  expect(countdown()).toBeNull();
  finish();
});

it('never installs during a call', async () => {
  const { tell, updateInstall, countdown, finish } = makeUpdater();
  await startUpdateDownload();
  tell(READY);
  vi.advanceTimersByTime(2000);
  // The signal stands for the length of the call, which ends with `abort`.
  const call = new AbortController();
  currentCall.begin(call.signal);
  // Two seconds had passed before the call; the next tick ends the countdown instead of lowering
  // it.
  vi.advanceTimersByTime(1000);
  expect(countdown()).toBeNull();
  await startUpdateDownload();
  tell(READY);
  // Twice the length of a countdown, so one that had started unseen would have run out.
  vi.advanceTimersByTime(10_000);
  expect(countdown()).toBeNull();
  // Asking directly doesn't get past the call either. The same request goes through once the call
  // is over.
  await installUpdateNow();
  expect(updateInstall).not.toHaveBeenCalled();
  call.abort();
  await installUpdateNow();
  expect(updateInstall).toHaveBeenCalledOnce();
  finish();
});
