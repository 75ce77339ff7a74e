import { expect, it } from 'vitest';
import { useSession } from '../../chats/store';
import { blobUrlFor, rememberBlobUrl, revokeBlobUrls } from './own-files';
import { sendFileMessage } from './send-file';
import { useUploads } from './uploads';

it('keeps no file without an account', async () => {
  useSession.getState().reset();
  await expect(sendFileMessage('boris@household.test', new Blob(['x']))).rejects.toThrow('войдите');
  expect(useUploads.getState().percent).toEqual({});
});

it('shows an own file without a download while the account stays', async () => {
  const url = URL.createObjectURL(new Blob(['photo']));
  rememberBlobUrl('m1', url);
  expect(await (await fetch(blobUrlFor('m1') ?? '')).text()).toBe('photo');
  revokeBlobUrls();
  expect(blobUrlFor('m1')).toBeUndefined();
  await expect(fetch(url)).rejects.toThrow();
});
