import { createRoot } from 'react-dom/client';
import { afterEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { ProblemReportButton } from './ProblemReportButton';

afterEach(() => {
  vi.restoreAllMocks();
  document.body.replaceChildren();
});

it('shows why a report failed, sends it again, and thanks once it arrived', async () => {
  const post = vi.spyOn(window, 'fetch').mockImplementation(async () => {
    const arrived = post.mock.calls.length > 1;
    return new Response('', { status: arrived ? 200 : 503 });
  });
  const container = document.createElement('div');
  document.body.append(container);
  const getText = vi.fn(() => 'хронология');
  const root = createRoot(container);
  root.render(<ProblemReportButton kind="call" title="Отчёт о звонке" getText={getText} />);

  const button = page.getByRole('button', { name: 'Отправить разработчикам' });
  await expect.element(button).toBeVisible();
  expect(getText).not.toHaveBeenCalled();
  await button.click();
  await expect.element(page.getByText('сервер ответил 503')).toBeVisible();
  await button.click();
  await expect.element(page.getByText('Спасибо Вам 🪐')).toBeVisible();
  expect(container.querySelector('button')).toBeNull();
  expect(getText).toHaveBeenCalledTimes(2);
  root.unmount();
});
