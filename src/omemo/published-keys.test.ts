import { expect, it } from 'vitest';
import { NS, xml } from '../chats/stanza';
import { readBundle, readDeviceList } from './published-keys';

const answer = (content: ReturnType<typeof xml>) =>
  xml('iq', null, xml('pubsub', null, xml('items', null, xml('item', null, content))));

it('takes no more devices than people have', () => {
  const ids = ['0', 'x', '7', '7', ...Array.from({ length: 5000 }, (_, index) => `${index + 8}`)];
  const list = ids.map((id) => xml('device', { id }));
  const read = readDeviceList(answer(xml('list', { xmlns: NS.OMEMO }, list)));
  expect(read).toHaveLength(100);
  expect(read.slice(0, 2)).toEqual([7, 8]);
});

it('takes the ids of keys as they are published, also by those who count from 0', () => {
  const bundle = (signedPreKeyId?: number, preKeyId?: number) =>
    readBundle(
      answer(
        xml('bundle', { xmlns: NS.OMEMO }, [
          xml('signedPreKeyPublic', { signedPreKeyId }, 'AA=='),
          xml('signedPreKeySignature', null, 'AA=='),
          xml('identityKey', null, 'AA=='),
          xml('prekeys', null, xml('preKeyPublic', { preKeyId }, 'AA==')),
        ]),
      ),
    );
  expect(bundle(0, 0)).toMatchObject({ signedPreKey: { keyId: 0 }, preKey: { keyId: 0 } });
  expect(bundle()).toMatchObject({ signedPreKey: { keyId: 1 }, preKey: { keyId: 1 } });
});
