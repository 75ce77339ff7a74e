import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { applyShellDataset } from '../../platform/detect';
import { AssistantLauncher } from './AssistantLauncher';
import { AssistantPanel } from './AssistantPanel';

it('shows the answer in a low window, gives the focus back, and shows nobody else what was asked', async () => {
  await page.viewport(720, 480);
  useSession.setState({ jid: bareJid('mama@household.test') });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(
    <>
      <AssistantLauncher variant="chrome" />
      <AssistantPanel isThere={() => true} />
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
  await userEvent.keyboard('{Escape}');
  root.unmount();
  useSession.getState().reset();
});

it('stays below a phone’s own bar when there is more to show than room', async () => {
  await page.viewport(740, 340);
  const { documentElement } = document;
  documentElement.style.setProperty('--sys-top', '32px');
  applyShellDataset();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(
    <>
      <AssistantLauncher variant="chrome" />
      <AssistantPanel isThere={() => true} />
    </>,
  );
  await page.getByRole('button', { name: /^ОРВ/ }).click();
  const panel = page.getByRole('dialog');
  await expect.element(panel).toBeVisible();
  expect(panel.element().getBoundingClientRect().top).toBeGreaterThanOrEqual(32);
  root.unmount();
  documentElement.style.removeProperty('--sys-top');
});
