import { afterEach, expect, it } from 'vitest';
import { createPhoneDisk } from '../src/bridge/testing/phone-files';
import { endAll, LIMIT, logInAsNew, startServer } from './app';
import { makePhone, nativePlugins, type Plugins } from './phone';

type Line = Pick<Awaited<ReturnType<typeof startServer>>, 'chromiumFlags'>;

const phones = new Set<ReturnType<typeof makePhone>>();
afterEach(async () => {
  await Promise.all([...phones].map((phone) => phone.stop()));
  phones.clear();
  await endAll();
});

async function startPhone(line: Line, user: string, plugins: Plugins) {
  const phone = makePhone(plugins, line.chromiumFlags);
  phones.add(phone);
  const page = await phone.start();
  await logInAsNew(page, user, 'secret');
  await page.locator('.chat-row').first().waitFor();
  return phone;
}

it('stays logged in where the phone keeps secrets, and asks again where it doesn’t', async () => {
  const server = await startServer(['mama', 'papa']);
  const [able, bare] = await Promise.all([
    startPhone(server, 'mama', nativePlugins()),
    startPhone(server, 'papa', {}),
  ]);
  const page = await able.start();
  await page.locator('.chat-row').first().waitFor();
  const form = await bare.start();
  await expect.poll(() => form.locator('input').first().inputValue(), LIMIT).toBe('papa');
  await form.locator('input[type=password]').fill('secret');
  await form.getByRole('button', { name: 'Войти', exact: true }).click();
  await form.locator('.chat-row').first().waitFor();
});

it('keeps chats in files of the phone, and saves what people send among its documents', async () => {
  const server = await startServer(['mama']);
  const disk = createPhoneDisk();
  const phone = await startPhone(server, 'mama', { ...nativePlugins(), Filesystem: disk.plugin });
  const page = phone.page();
  await page.locator('.chat-row').filter({ hasText: 'Избранное' }).click();
  await page.locator('.composer textarea').fill('Рассада');
  // Begins a line, and sends nothing.
  await page.keyboard.press('Enter');
  await page.keyboard.type('на окне');
  await page.getByRole('button', { name: 'Отправить' }).tap();
  const letter = {
    name: 'Рецепт.pdf',
    mimeType: 'application/pdf',
    buffer: Buffer.from('%PDF-1.4 пирог'),
  };
  await page.locator('.composer input[type=file]').setInputFiles(letter);
  await page.getByRole('button', { name: 'Отправить' }).tap();
  await page
    .locator('.msg')
    .filter({ hasText: 'Рецепт.pdf' })
    .locator('.msg-bubble')
    .click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Скачать' }).click();
  await page.getByText('Сохранено: Documents/Рецепт.pdf').waitFor();
  expect(disk.text('DOCUMENTS/Рецепт.pdf')).toBe('%PDF-1.4 пирог');
  const chats = () => [...disk.files.keys()].filter((name) => name.startsWith('DATA/history/'));
  await expect.poll(() => chats().map(disk.text).join(), LIMIT).toContain('Рецепт.pdf');

  const again = await phone.start();
  await again.locator('.chat-row').filter({ hasText: 'Избранное' }).click();
  await again.locator('.msg-text').getByText('Рассада на окне').waitFor();
});

it('tells of messages while the app is covered or asleep, and a press leads to them, also one that starts it', async () => {
  const server = await startServer(['mama', 'papa']);
  const notices = new Map<number, string>();
  const phone = { covered: false, pressed: '' };
  const plugins = {
    ...nativePlugins(),
    KeepAlive: {
      appCovered: () => ({ covered: phone.covered }),
      showMessageNotification({ id, title, body }: { id: number; title: string; body: string }) {
        notices.set(id, `${title}: ${body}`);
      },
      hideMessageNotification: ({ id }: { id: number }) => void notices.delete(id),
      takeOpenChat() {
        const peer = phone.pressed;
        phone.pressed = '';
        return { peer };
      },
    },
  };
  const line = await server.openLink();
  const [mama, papa] = await Promise.all([
    startPhone(line, 'mama', plugins),
    startPhone(server, 'papa', {}),
  ]);
  const [here, there] = [mama.page(), papa.page()];
  await here.getByRole('button', { name: 'Меню: новый разговор' }).tap();
  await here.getByRole('menuitem', { name: 'Поиск контактов' }).tap();
  await here.keyboard.type('papa');
  await here.keyboard.press('Enter');
  await there.getByRole('button', { name: 'Принять' }).tap();
  await there.locator('.chat-row', { hasText: 'mama' }).tap();
  const write = async (text: string) => {
    await there.locator('.composer textarea').fill(text);
    await there.getByRole('button', { name: 'Отправить' }).tap();
  };

  phone.covered = true;
  await write('Ужин готов');
  await expect.poll(() => [...notices.values()], LIMIT).toEqual(['papa: Ужин готов']);
  await write('Остывает');
  await expect.poll(() => [...notices.values()], LIMIT).toEqual(['papa: Ужин готов\nОстывает']);

  line.cut();
  await write('Вы где?');
  line.restore();
  await here.evaluate(() => Reflect.get(globalThis, '__orvantaPushWake')());
  const missed = 'papa: Ужин готов\nОстывает\nВы где?';
  await expect.poll(() => [...notices.values()], LIMIT).toEqual([missed]);

  phone.covered = false;
  phone.pressed = `papa@${server.domain}`;
  const again = await mama.start();
  await again.locator('.msg', { hasText: 'Остывает' }).waitFor();
  await expect.poll(() => notices.size, LIMIT).toBe(0);
});
