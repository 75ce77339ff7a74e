/*
 * Drives the two transfer dialogs in a real browser page, without a connection to a server. A code
 * shown by the receiving dialog is the material for both tests: one answers it with an incomplete
 * notice, the other films its QR picture and gives that to the sending dialog as the camera's
 * stream. Each test renders into a root of its own, made once the OMEMO manager has a device id.
 */
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { resolveBackupGate, useBackupGate } from '../../omemo/backup-gate';
import { omemoManager } from '../../omemo/manager';
import { ReceiveHistoryDialog } from './ReceiveHistoryDialog';
import { handleTransferStanza } from './receive-history';
import { SendHistoryDialog } from './SendHistoryDialog';
import { parseTransferCode } from './transfer-code';

const ME = 'anna@household.test';
const LIMIT = { timeout: 30_000 };

let root: Root;
const onClose = vi.fn();

beforeEach(async () => {
  await page.viewport(1180, 760);
  useSession.getState().reset();
  useSession.getState().setOnline(`${ME}/desk`);
  // The whole block is repeated, because the backup gate may open only after `init` was called;
  // the next round then answers it.
  await vi.waitFor(() => {
    if (useBackupGate.getState().gate) resolveBackupGate('new');
    omemoManager.init(ME).catch(() => {});
    expect(omemoManager.getDeviceId()).not.toBeNull();
  }, LIMIT);
  root = createRoot(document.body.appendChild(document.createElement('div')));
});
afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

const button = (name: string) => page.getByRole('button', { name, exact: true });
const codeField = () => page.getByLabelText('Код переноса');

async function shownCode(): Promise<string> {
  await expect.element(codeField()).toBeVisible();
  return (codeField().element() as HTMLTextAreaElement).value;
}

it('offers another code when a transfer has failed', async () => {
  root.render(<ReceiveHistoryDialog onClose={onClose} />);
  const code = await shownCode();
  // Has the right id, but no address, key or hash of an archive.
  const notice = { xmlns: 'urn:orvanta:history-transfer:0', id: parseTransferCode(code)?.id };
  handleTransferStanza(xml('message', { from: ME }, xml('transfer', notice)));
  await expect.element(page.getByRole('alert')).toHaveTextContent('не хватает полей');
  await button('Показать код заново').click();
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
  expect(await shownCode()).not.toBe(code);
});

it('reads a code with the camera and closes it, and goes on without one', async () => {
  root.render(<ReceiveHistoryDialog onClose={onClose} />);
  const code = await shownCode();
  const stream = await film(page.getByAltText('QR переноса').element() as HTMLImageElement);

  // The same root is used, so the receiving dialog goes away here; its picture had to be filmed
  // before.
  root.render(<SendHistoryDialog onClose={onClose} />);
  const capture = vi.spyOn(navigator.mediaDevices, 'getUserMedia');
  // Refused once only; the next request gets the filmed stream.
  capture.mockRejectedValueOnce(new DOMException('', 'NotAllowedError'));
  await button('Сканировать камерой').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Камера недоступна');
  await codeField().fill('   ');
  await expect.element(button('Далее')).toBeDisabled();
  // The closing brace of the JSON is in the part cut off, so the parser finds no object.
  await codeField().fill(code.slice(0, -50));
  await button('Далее').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Код не распознан');
  await button('Попробовать снова').click();

  capture.mockResolvedValueOnce(stream);
  await button('Сканировать камерой').click();
  // It was read, and nobody knows without a line whose it is.
  await expect.element(page.getByRole('alert')).toHaveTextContent('ещё включается');
  await expect.poll(() => stream.getTracks()[0]?.readyState).toBe('ended');
  await expect.element(page.getByText('Закрыть', { exact: true })).toHaveFocus();
});

/** What a camera sees of a picture that is held a little askew. */
async function film(picture: HTMLImageElement): Promise<MediaStream> {
  // An image that hasn't loaded yet would be drawn as nothing.
  await picture.decode();
  const canvas = Object.assign(document.createElement('canvas'), { width: 1280, height: 720 });
  const context = canvas.getContext('2d');
  if (!context) throw new Error('no canvas');
  context.fillStyle = '#ddd';
  context.fillRect(0, 0, 1280, 720);
  context.filter = 'blur(1px)';
  // The turn of about 6 degrees goes round the canvas's top left corner: the picture's corner at
  // 500, 150 lands near 483, 199, and the whole picture stays inside the frame.
  context.rotate(0.1);
  context.drawImage(picture, 500, 150, 320, 320);
  return canvas.captureStream(10);
}
