import type { Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { playMessageSound } from '../alerts/sounds';
import { openLinkHub } from '../link/open-hub';
import { applyShellDataset } from '../platform/detect';
import { useSettings } from '../platform/settings';
import { householdAccounts } from '../session/testing';
import { openChat } from '../ui/parts/chat-view';
import { useNavigation } from '../ui/parts/navigation';
import { leave, logIn } from './testing/client';
import { openClientFrame } from './testing/frame';
import { drawApp } from './testing/screen';

const LIMIT = { timeout: 20_000 };

let root: Root;

beforeEach(async () => {
  root = await drawApp();
});

afterEach(async () => {
  await leave();
  root.unmount();
  document.body.replaceChildren();
});

/** Mama looks at the screen, and talks with papa. */
async function talk() {
  const { mama, papa } = await householdAccounts();
  const { client } = await openClientFrame();
  await Promise.all([logIn(mama), client.logIn(papa)]);
  openChat(papa.jid);
  await press('Позвонить');
  await vi.waitFor(() => expect(client.callController.current?.state).toBe('ringing'), LIMIT);
  const place = boxOf('.call-tools button');
  await client.callController.acceptIncoming();
  await expect.element(page.getByLabelText('Участники разговора'), LIMIT).toBeVisible();
  // Who reaches for the microphone at this moment must not show himself.
  expect(boxOf('.call-tools button')).toEqual(place);
  return client.callController;
}

const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
const boxOf = (selector: string) => document.querySelector(selector)?.getBoundingClientRect();

it('shows the other picture also to whoever showed the own one first', async () => {
  const papa = await talk();
  const remote = () => document.querySelector<HTMLVideoElement>('.call-remote');
  await press('Включить камеру');
  await vi.waitFor(() => expect(document.querySelector('.call-own')).not.toBeNull(), LIMIT);
  expect(remote()).toBeNull();
  await papa.video?.setCamera(true);
  await vi.waitFor(() => expect(remote()?.videoWidth).toBeGreaterThan(0), LIMIT);

  await press('Функции звонка');
  await press('Не зеркалить своё превью');
  expect(document.querySelector('.call-own.mirrored')).toBeNull();
  await papa.video?.setCamera(false);
  await vi.waitFor(() => expect(remote()).toBeNull(), LIMIT);
});

it('keeps the signal for a message as quiet beside a call as music', async () => {
  const papa = await talk();
  const play = vi.spyOn(HTMLMediaElement.prototype, 'play');
  const loudness = () => {
    playMessageSound({ force: true });
    return (play.mock.contexts.at(-1) as HTMLAudioElement).volume;
  };
  useSettings.setState({ msgVolume: 50 });
  expect(loudness()).toBeCloseTo(0.1);
  await papa.hangup();
  await vi.waitFor(() => expect(loudness()).toBeCloseTo(0.5), LIMIT);
  play.mockRestore();
});

it('makes room for what a visitor may see of this computer', async () => {
  await talk();
  useSettings.getState().setOpen(true);
  openLinkHub();
  await expect.element(page.getByRole('heading', { name: 'Link' })).toBeVisible();
  await vi.waitFor(() => expect(boxOf('.call-bar')).toBeDefined());
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

it('answers no call with what somebody is typing', async () => {
  const { mama, papa } = await householdAccounts();
  const { client } = await openClientFrame();
  await Promise.all([logIn(mama), client.logIn(papa)]);
  openChat(papa.jid);
  await page.getByRole('textbox', { name: 'Сообщение' }).click();
  await client.callController.startOutgoing(mama.jid, ['audio']);
  const answer = page.getByRole('button', { name: 'Ответить' });
  await expect.element(answer, LIMIT).toBeVisible();
  await userEvent.keyboard(' {Enter}');
  await expect.element(answer).toBeVisible();
  await client.callController.hangup();
});

it('puts a call that has failed away on Escape', async () => {
  const { mama, papa } = await householdAccounts();
  const { client } = await openClientFrame();
  await Promise.all([logIn(mama), client.logIn(papa)]);
  openChat(papa.jid);
  const refusal = new DOMException('', 'NotFoundError');
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValueOnce(refusal);
  await press('Позвонить');
  await expect.element(page.getByText(/Ошибка – Микрофон не найден/), LIMIT).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

it('leaves chat, list and tabs of a phone their room while the call goes on', async () => {
  await talk();
  await page.viewport(390, 844);
  applyShellDataset();
  useNavigation.getState().measure();
  await press('В чат – звонок продолжается');
  await vi.waitFor(() => expect(boxOf('.call-bar')?.bottom).toBe(844));
  const top = () => boxOf('.call-bar')?.top;
  expect(boxOf('.composer')?.bottom).toBeLessThanOrEqual(top() ?? 0);

  await press('Назад к списку');
  await vi.waitFor(() => expect(boxOf('.call-bar')?.bottom).toBe(boxOf('.bottom-bar')?.top));
  expect(boxOf('.chat-list')?.bottom).toBe(top());
  await press('Положить трубку');
  await vi.waitFor(() => expect(boxOf('.chat-list')?.bottom).toBe(boxOf('.bottom-bar')?.top));
});

it('gives the picture most of a phone that lies on its side', async () => {
  await talk();
  await page.viewport(844, 390);
  applyShellDataset();
  await press('Включить камеру');
  await vi.waitFor(() => expect(boxOf('.call-picture')?.height).toBeGreaterThan(300));
  const [picture, tools] = [boxOf('.call-picture'), boxOf('.call-tools')];
  expect(tools?.left).toBeGreaterThanOrEqual(picture?.right ?? 0);
  const { bottom = 390, width = 0 } = boxOf('.call-tools .call-hang-up') ?? {};
  expect(bottom).toBeLessThan(390);
  expect(width).toBeGreaterThan(40);
});
