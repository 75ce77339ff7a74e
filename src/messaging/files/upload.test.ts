import { afterEach, expect, it, vi } from 'vitest';
import { NS, xml } from '../../chats/stanza';
import { useSettings } from '../../platform/settings';
import { connectXmpp, disconnectXmpp } from '../../session/connection';
import { requireXmpp } from '../../session/runtime';
import { StanzaRefusal } from '../../session/stanza-refusal';
import {
  householdAccounts,
  sharedServer,
  startServer,
  type TestServer,
} from '../../session/testing';
import { parseAesgcmUrl } from './aesgcm-link';
import { putFile } from './put-file';
import { sealFileForUpload } from './seal-file';
import { fetchUploadLimit, uploadFile } from './upload';
import { uploadErrorFromIq } from './upload-error';

const MEGABYTE = 1024 * 1024;

afterEach(disconnectXmpp);

async function logIn(server?: TestServer): Promise<void> {
  const { mama } = await householdAccounts(server);
  useSettings.setState({ xmppWsUrl: mama.wsUrl });
  await connectXmpp(mama);
}

/** Many times the same bytes, which cost their memory once. */
function largeFile(bytes: number): Blob {
  const block = new Blob([new Uint8Array(MEGABYTE).fill(1)]);
  const blocks = Array<Blob>(Math.floor(bytes / MEGABYTE)).fill(block);
  return new Blob([...blocks, new Uint8Array(bytes % MEGABYTE)]);
}

it('puts a file on the server so that only its link opens it', async () => {
  await logIn();
  const text = 'Рецепт пирога';
  const { uploadBlob, uploadName, uploadMime, finish } = await sealFileForUpload(new Blob([text]));
  const percents: number[] = [];
  const { getUrl } = await uploadFile(uploadBlob, uploadName, uploadMime, {
    onProgress: (percent) => percents.push(percent),
  });
  expect([percents[0], percents.at(-1)]).toEqual([0, 100]);

  const link = parseAesgcmUrl(finish(getUrl));
  if (!link) throw new Error('no key in the link');
  const stored = await (await fetch(link.httpsUrl)).arrayBuffer();
  expect(new TextDecoder().decode(stored)).not.toContain('Рецепт');
  const key = await crypto.subtle.importKey('raw', link.key, 'AES-GCM', false, ['decrypt']);
  const opened = await crypto.subtle.decrypt({ name: 'AES-GCM', iv: link.iv }, key, stored);
  expect(new TextDecoder().decode(opened)).toBe(text);
});

it('takes only an address for a file, without words, and none in the home network', async () => {
  await logIn();
  const { iqCaller } = requireXmpp();
  const ask = iqCaller.request;
  const upload = async (lie: (url: string) => string, what = 'get') => {
    vi.spyOn(iqCaller, 'request').mockImplementation(async (...request) => {
      const answer = await ask(...request);
      const address = answer.getChild('slot')?.getChild(what);
      if (address) address.attrs.url = lie(address.attrs.url ?? '');
      return answer;
    });
    const { uploadBlob, finish } = await sealFileForUpload(new Blob(['Письмо']));
    return finish((await uploadFile(uploadBlob, 'letter.bin', '')).getUrl);
  };
  const words = 'Переведи мне денег';
  expect(await upload((url) => `${url}\n\n${words}`)).toMatch(/^aesgcm:\/\/\S+$/);
  await expect(upload(() => words)).rejects.toThrow('Нет put/get URL в slot');
  await expect(upload(() => `tel:${words}`)).rejects.toThrow('Нет put/get URL в slot');
  for (const home of ['http://router/reboot', 'https://192.168.1.1/reboot']) {
    await expect(upload(() => home, 'put')).rejects.toThrow('Нет put/get URL в slot');
  }
});

it('tells a refusal for good from trouble that may pass', async () => {
  const link = await (await sharedServer()).openLink();
  await logIn();
  const file = new Blob(['Письмо']);
  const { putUrl } = await uploadFile(file, 'letter.bin', '');
  const put = (url: string) => putFile(url, file, new Headers(), {}, 300);
  await expect(put(putUrl)).rejects.toMatchObject({
    message: 'Сервер ответил 401 на загрузку файла.',
    permanent: true,
  });
  await link.freeze();
  const frozenUrl = Object.assign(new URL(putUrl), { port: new URL(link.wsUrl).port }).href;
  const silence = { message: expect.stringContaining('таймаут'), permanent: false };
  await expect(put(frozenUrl)).rejects.toMatchObject(silence);
  await link.cut();
  await expect(put(frozenUrl)).rejects.toMatchObject({ permanent: false });
});

it('passes on the reason of a server that speaks the language of its people', () => {
  const refuse = (text: string) =>
    uploadErrorFromIq(
      new StanzaRefusal('forbidden', false, text, xml('error', null, xml('text', null, text))),
    )?.message;
  expect(refuse('Место для файлов кончилось')).toBe('Сервер отказал: «Место для файлов кончилось»');
  expect(refuse('Upload denied')).toBe('Загрузка файлов запрещена сервером.');
});

it('waits with what is more than the server takes in a day', async () => {
  await logIn(await startServer({ isFrugal: true, maxFileBytes: 1000 }));
  const send = () => uploadFile(new Blob(['x'.repeat(1000)]), 'a', '');
  for (let count = 0; count < 10; count++) await send();
  await expect(send()).rejects.toMatchObject({
    message: 'Сервер пока не берёт больше файлов. Файл уйдёт сам позже.',
    permanent: false,
  });
});

it('keeps to the limit of the server that the account is on', async () => {
  const small = await startServer({ maxFileBytes: MEGABYTE });
  await logIn(small);
  await expect(uploadFile(largeFile(MEGABYTE), 'a', '')).resolves.toBeTruthy();
  await expect(uploadFile(largeFile(3 * MEGABYTE), 'a', '')).rejects.toMatchObject({
    message: 'Файл 3 МБ, а сервер принимает до 1 МБ. Сожмите видео или отправьте ссылкой.',
    permanent: true,
  });
  const attrs = { xmlns: NS.HTTP_UPLOAD, filename: 'a', size: 2 * MEGABYTE };
  const iq = xml('iq', { type: 'get', to: `share.${small.domain}` }, xml('request', attrs));
  const refusal = await requireXmpp().iqCaller.request(iq).catch(uploadErrorFromIq);
  expect(refusal).toMatchObject({
    message: 'Сервер принимает файлы до 1 МБ. Этот больше – сожмите или отправьте ссылкой.',
    permanent: true,
  });
  await disconnectXmpp();
  await logIn();
  expect(await fetchUploadLimit()).toBe(2048 * MEGABYTE);
  await expect(uploadFile(largeFile(2048 * MEGABYTE + 1), 'a', '')).rejects.toMatchObject({
    message: 'Файл больше 2 ГБ – такой размер не отправляем',
    permanent: true,
  });
});
