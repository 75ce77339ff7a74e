/*
 * Checks that the hub can start SSH and Tailscale and lead to a login, on a made-up Windows
 * computer. `makeComputer` lays out small files that hold each service's state and shell scripts
 * that act as the programs, and the environment it returns points the application to them. The
 * test then reads from the page, and from what `xdg-open` was given, how far each press has led.
 */
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { pretendWindows } from '../src/host/windows/stand-in';
import { endAll, LIMIT, launch, logInAsNew, makeHome, startServer } from './app';

afterEach(endAll);

const LOGIN = 'https://login.tailscale.com/a/1b2c3d';
const SHELL = join(import.meta.dirname, '../src/host/link/shell.fixture.mjs');

/** A computer with both programs, and neither running. */
function makeComputer() {
  const home = makeHome();
  const ssh = join(home, 'ssh');
  const tailscale = join(home, 'tailscale');
  const opened = join(home, 'opened');
  const addProgram = (folder: string, name: string, script: string) => {
    mkdirSync(join(home, folder), { recursive: true });
    writeFileSync(join(home, folder, name), `#!/bin/sh\n${script}\n`);
    chmodSync(join(home, folder, name), 0o755);
  };
  // As some programs of Windows do, it writes two bytes for each character.
  writeFileSync(ssh, Buffer.from('STATE=Stopped\r\n', 'utf16le'));
  writeFileSync(tailscale, '{"BackendState":"Stopped"}');
  // `status` prints the state file. Any other command changes the state to `NeedsLogin`, writes
  // the login address to the error output and fails with 1, so the address has to be found in the
  // output of a failed command.
  addProgram(
    'Tailscale',
    'tailscale.exe',
    `if [ "$1" = status ]; then exec cat '${tailscale}'; fi
echo '{"BackendState":"NeedsLogin"}' > '${tailscale}'
printf 'To authenticate, visit:\\n\\n\\t${LOGIN}\\n' >&2; exit 1`,
  );
  // The folder of this script comes first in `PATH`, so it is found before a real `xdg-open`, and
  // no browser starts.
  addProgram('programs', 'xdg-open', `echo "$1" > '${opened}'`);
  const env = {
    ...pretendWindows(home, SHELL),
    LINK_SSH: ssh,
    ProgramFiles: home,
    PATH: `${join(home, 'programs')}:${process.env.PATH}`,
  };
  return { home, env, opened: () => readFileSync(opened, 'utf8').trim() };
}

it('starts SSH and Tailscale from the hub, and leads to the login', async () => {
  const server = await startServer(['mama']);
  const { home, env, opened } = makeComputer();
  const page = await launch({ home, env, flags: server.chromiumFlags }).page();
  page.setDefaultTimeout(LIMIT.timeout);
  await logInAsNew(page, 'mama', 'secret');
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  await press('Link');
  await page.getByText('Служба SSH выключена. Кнопка её запускает.').waitFor();
  await press('Прокинуть SSH');
  await page.getByText('SSH уже включён.').waitFor();
  await press('Прокинуть Tailscale');
  await page.getByText('Нужен вход в Tailscale.').waitFor();
  await press('Открыть вход');
  // Reading throws until the script has written its file. `poll` takes that as a failed try and
  // asks again.
  await expect.poll(opened, LIMIT).toBe(LOGIN);
});
