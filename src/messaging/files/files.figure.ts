import { beforeAll } from 'vitest';
import { figure, timed } from '../../../bench/figure';
import { installSubstitutes } from '../../bridge/bridge';
import { bareJid } from '../../common/jid';
import { browserKeptFiles } from '../../platform/kept-files';
import { fetchFile } from '../../platform/net/fetch-file';
import { useSettings } from '../../platform/settings';
import { browserMemoryMb } from '../../platform/testing/servers';
import { connectXmpp } from '../../session/connection';
import { householdAccounts, startServer } from '../../session/testing';
import { openMediaFile, revokeAllMediaUrls } from './decrypt-media';
import { forgetKeptFiles, keptFilesSettled } from './kept-files';
import { sealFileForUpload } from './seal-file';
import { uploadFile } from './upload';

const MEGABYTE = 1024 * 1024;
const PAPA = bareJid('papa@household.test');

const film = new Blob(Array<Blob>(200).fill(new Blob([new Uint8Array(MEGABYTE).fill(1)])));
let link = '';

beforeAll(async () => {
  // The test runner carries every line to its own console, which costs more than all else.
  for (const method of ['debug', 'info', 'log'] as const) console[method] = () => {};
  const { mama } = await householdAccounts(await startServer());
  useSettings.setState({ xmppWsUrl: mama.wsUrl });
  installSubstitutes(browserKeptFiles());
  await connectXmpp(mama);
  link = await send();
}, 300_000);

figure('file.seal', {
  rounds: 3,
  baseline: () => timed(() => uploadFile(film, 'film.bin', '')),
  value: () => timed(send),
});

figure('file.open', {
  baseline: () => timed(() => fetchFile(link.replace(/^aesgcm/, 'https'))),
  async value() {
    const passedMs = await timed(open);
    await forget();
    return passedMs;
  },
});

/** What a browser takes of the memory for it, against the file's size. */
figure('file.open.browser-memory', {
  unit: 'MB',
  rounds: 1,
  baseline: () => film.size / MEGABYTE,
  async value() {
    const before = await browserMemoryMb();
    const opening = open();
    let isOver = false;
    const end = () => {
      isOver = true;
    };
    opening.then(end, end);
    let peak = before;
    while (!isOver) peak = Math.max(peak, await browserMemoryMb());
    await opening;
    await forget();
    return peak - before;
  },
});

/** As the application does it: a sealed copy stays on the device. */
const open = () => openMediaFile(link, '', { chat: PAPA });

async function forget(): Promise<void> {
  revokeAllMediaUrls();
  await keptFilesSettled();
  await forgetKeptFiles(PAPA);
}

async function send(): Promise<string> {
  const { uploadBlob, uploadName, uploadMime, finish } = await sealFileForUpload(film);
  return finish((await uploadFile(uploadBlob, uploadName, uploadMime)).getUrl);
}
