import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { householdAccounts, startServer } from '../session/testing';
import { leave, logIn, messagesWith, startClient, unreadOf } from './testing/client';
import { openClientFrame } from './testing/frame';

const LIMIT = { timeout: 40_000 };

beforeEach(startClient);
afterEach(leave);

it('delivers each text once and in order, whatever happens to line and program', async () => {
  const server = await startServer();
  const { mama, papa } = await householdAccounts(server);
  const link = await server.openLink({ latencyMs: 10 });
  const sender = await openClientFrame();
  await sender.client.logIn({ ...papa, wsUrl: link.wsUrl });
  await logIn(mama);

  const texts = Array.from({ length: 20 }, (_, index) => `Текст ${index}`);
  const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  for (const [index, text] of texts.entries()) {
    void sender.client.sendChatMessage(mama.jid, text).catch(() => {});
    await pause(Math.random() * 80);
    if (index % 6 === 4) {
      await link.cut();
      await link.restore();
    }
    if (index === 11) {
      await sender.restart();
      await sender.client.logIn({ ...papa, wsUrl: link.wsUrl });
    }
  }
  const bodies = () => messagesWith(papa).map(({ body }) => body);
  await vi.waitFor(() => expect(bodies()).toEqual(texts), LIMIT);
  const sent = () => sender.client.messagesWith(mama).map(({ receipt }) => receipt);
  await vi.waitFor(() => expect(sent()).toEqual(texts.map(() => 'delivered')), LIMIT);
  expect(unreadOf(papa)).toBe(20);
  sender.remove();
});
