import { expect, it, vi } from 'vitest';
import { parseAesgcmUrl } from './aesgcm-link';
import { createOpener } from './open-sealed';
import { sealFileForUpload } from './seal-file';

it('seals a file in Safari, whose streams can do less', async () => {
  const file = new Blob(['Привет']);
  const bytes = new Uint8Array(await file.arrayBuffer());
  const stream = new ReadableStream<typeof bytes>({
    start(controller) {
      controller.enqueue(bytes);
      controller.close();
    },
  });
  file.stream = () => Object.assign(stream, { [Symbol.asyncIterator]: undefined });
  // Nor does it answer before everything else that waits, as Chromium does.
  const encrypt = crypto.subtle.encrypt.bind(crypto.subtle);
  vi.spyOn(crypto.subtle, 'encrypt').mockImplementation(async (...given) => {
    const sealed = await encrypt(...given);
    await new Promise((resolve) => setTimeout(resolve));
    return sealed;
  });
  const { uploadBlob, finish } = await sealFileForUpload(file);
  const link = parseAesgcmUrl(finish('https://share.test/1'));
  if (!link) throw new Error('no key in the link');
  const opener = await createOpener(link);
  await opener.take(new Uint8Array(await uploadBlob.arrayBuffer()));
  expect(await (await opener.finish('')).text()).toBe('Привет');
});
