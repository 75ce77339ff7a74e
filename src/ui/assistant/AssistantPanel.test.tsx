import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { AssistantLauncher } from '../../services/assistant/AssistantLauncher';
import { AssistantPanel } from './AssistantPanel';

it('shows the answer in a low window, gives the focus back, and shows nobody else what was asked', async () => {
  await page.viewport(720, 480);
  useSession.setState({ jid: bareJid('mama@household.test') });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(
    <>
      <AssistantLauncher variant="chrome" />
      <AssistantPanel />
    </>,
  );
  const launcher = page.getByRole('button', { name: /^ОРВ/ });
  const answer = page.getByText(/^Zerorev – заметки на этом/);
  await launcher.click();
  await page.getByLabelText('Вопрос ОРВ').fill('где мои заметки');
  await userEvent.keyboard('{Enter}');
  await expect.element(answer).toBeInViewport({ ratio: 1 });
  await userEvent.keyboard('{Escape}');
  await expect.element(launcher).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(answer).toBeVisible();
  await userEvent.keyboard('{Escape}');

  useSession.setState({ jid: bareJid('papa@household.test') });
  await launcher.click();
  await expect.element(page.getByLabelText('Вопрос ОРВ')).toBeVisible();
  await expect.element(answer).not.toBeInTheDocument();
  root.unmount();
  useSession.getState().reset();
});
