import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import { page } from 'vitest/browser';
import { resolveBackupGate, waitBackupChoice } from '../../omemo/backup-gate';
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
