import { createRoot, type Root } from 'react-dom/client';
import { afterEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { installSubstitutes } from '../../bridge/bridge';
import type { TunnelStartResult, TunnelStatus } from '../../common/bridge';
import { TunnelPlate } from './TunnelPlate';
import { tunnelStartFault, tunnelView } from './tunnel-view';

const LOGIN = 'https://login.tailscale.com/a/1b2c3d';

let root: Root | undefined;

afterEach(() => {
  root?.unmount();
  document.body.replaceChildren();
  installSubstitutes({});
});

const status = (fields: Partial<TunnelStatus> = {}): TunnelStatus => ({
  ...{ platform: 'win32', sshText: '', sshError: '', tsFound: true, tsText: '', tsError: '' },
  ...fields,
});

it.each([
  ['STATE=Running\r\n', 'running', false],
  ['STATE=StartPending', 'running', false],
  ['STATE=Paused', 'stopped', true],
  ["STATE=error\nCannot find any service with service name 'sshd'.", 'missing', false],
  ['STATE=error\nНе удаётся найти службу "sshd"', 'missing', false],
  ['STATE=error\nACCESS IS DENIED', 'denied', true],
  ['STATE=error\nЧто-то ещё', 'unavailable', false],
  ['', 'unavailable', false],
])('reads what the service says: %j', (sshText, ssh, sshCanStart) => {
  expect(tunnelView(status({ sshText }))).toMatchObject({ ssh, sshCanStart });
});

it.each([
  ['{"BackendState":"Running","AuthURL":""}', 'running', null],
  ['# Предупреждение\n{"BackendState":"Stopped"}', 'stopped', null],
  [`{"BackendState":"NeedsLogin","AuthURL":"${LOGIN}?next=1"}`, 'login', LOGIN],
  ['{"BackendState":"NeedsLogin","AuthURL":"https://example.org/a/1"}', 'login', null],
  ['{"BackendState":"NoState"}', 'starting', null],
  ['{"BackendState":"","Health":["Tailscale is starting"]}', 'starting', null],
  ['{"BackendState":"constructor"}', 'unavailable', null],
  ['failed to connect to local tailscaled', 'stopped', null],
  [`To authenticate, visit:\n${LOGIN}`, 'login', LOGIN],
  ['{"BackendState":"Runn', 'unavailable', null],
])('reads what Tailscale says: %j', (tsText, tailscale, loginUrl) => {
  expect(tunnelView(status({ tsText }))).toMatchObject({ tailscale, loginUrl });
});

it.each([
  ['ssh', { text: 'STATE=Running', code: 0 }, null],
  [
    'ssh',
    { text: 'STATE=error\nОтказано в доступе' },
    'Запуск SSH не прошёл: нужны права администратора.',
  ],
  [
    'ssh',
    { text: 'STATE=error\nCannot find any service' },
    'Служба SSH на компьютере не установлена.',
  ],
  ['ssh', { text: 'STATE=error\nНет' }, 'Служба SSH не запустилась.'],
  ['tailscale', { error: 'missing' }, 'Tailscale на компьютере не найден.'],
  ['tailscale', { error: 'timeout', code: 1 }, 'Tailscale не запустился.'],
  ['tailscale', { error: `Log in at: ${LOGIN}`, code: 1 }, null],
  // It ran out of time: the state that is read next says more.
  ['tailscale', { error: 'Command failed' }, null],
] as const)('says why a start of %s has failed: %j', (kind, answer, fault) => {
  const whole: TunnelStartResult = { text: '', error: '', code: null, ...answer };
  expect(tunnelStartFault(kind, whole)).toBe(fault);
});

it('leads through a login, and says what went wrong', async () => {
  let backend = 'Stopped';
  let start = (_answer: TunnelStartResult) => {};
  const linkTunnelStart = vi.fn(
    () =>
      new Promise<TunnelStartResult>((resolve) => {
        start = resolve;
      }),
  );
  const linkTunnelOpen = vi.fn(async () => false);
  installSubstitutes({
    linkTunnels: async () =>
      status({ sshText: 'STATE=Stopped', tsText: JSON.stringify({ BackendState: backend }) }),
    linkTunnelStart,
    linkTunnelOpen,
  });
  root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(<TunnelPlate />);
  const button = (name: string) => page.getByRole('button', { name });

  await button('Прокинуть Tailscale').click();
  await expect.element(button('Прокинуть SSH')).toBeDisabled();
  backend = 'NeedsLogin';
  start({ text: `Log in at: ${LOGIN}`, error: '', code: 1 });
  await button('Открыть вход').click();
  expect(linkTunnelOpen).toHaveBeenCalledWith(LOGIN);
  await expect.element(page.getByRole('alert')).toHaveTextContent('Страница входа не открылась.');

  backend = 'Running';
  await button('Прокинуть SSH').click();
  start({ text: 'STATE=error\nAccess is denied', error: '', code: 0 });
  await expect.element(page.getByRole('alert')).toHaveTextContent('нужны права администратора');
  await expect.element(page.getByText('Tailscale уже работает.')).toBeVisible();
  await expect.element(button('Открыть вход')).not.toBeInTheDocument();
  expect(linkTunnelStart.mock.calls).toEqual([['tailscale'], ['ssh']]);
});
