import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { callController } from '../controller';
import { CallCipherBadge } from './CallCipherBadge';

it('shows the code also when the browser knows the certificates only later', async () => {
  const prints = { local: 'sha-256 0A:0B', remote: 'sha-256 01:02' };
  const read = vi.spyOn(callController, 'dtlsFingerprints').mockResolvedValue(prints);
  read.mockResolvedValueOnce(null);
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(<CallCipherBadge state="dtls" />);
  await expect.element(page.getByText('582 048')).toBeVisible();
  root.unmount();
});
