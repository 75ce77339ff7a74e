import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { bareJid } from '../../common/jid';
import { resolveBackupGate, waitBackupChoice } from '../../omemo/backup-gate';
import { showPublishedDevices } from '../../omemo/devices-to-check';
import { BackupGateDialog } from './BackupGateDialog';

it('shows all answers at once, also on a small phone and on one that lies on its side', async () => {
  const choice = waitBackupChoice('anna@household.test');
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(<BackupGateDialog />);
  const card = page.getByRole('dialog');
  for (const [width, height] of [
    [360, 560],
    [740, 340],
  ] as const) {
    await page.viewport(width, height);
    const { bottom } = card.element().getBoundingClientRect();
    const answers = card.getByRole('button').elements();
    expect(answers).toHaveLength(3);
    for (const answer of answers) {
      expect(answer.getBoundingClientRect().bottom).toBeLessThan(bottom);
    }
  }
  resolveBackupGate('new');
  await choice;
  root.unmount();
});

it('leads an account without any device to a new key, and others to their file', async () => {
  const anna = bareJid('anna@household.test');
  const choice = waitBackupChoice(anna);
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(<BackupGateDialog />);
  const likely = () => document.querySelector('.button.primary')?.textContent;
  await expect.poll(likely).toBe('Восстановить из файла');
  showPublishedDevices(anna, []);
  await expect.poll(likely).toBe('Это новый аппарат');
  // One more Enter after the password must not choose.
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('heading', { name: 'Это устройство' })).toBeVisible();
  resolveBackupGate('new');
  await choice;
  root.unmount();
});
