import { afterEach, expect, it } from 'vitest';
import { endAll, launch } from './app';

afterEach(endAll);

const SECRETS = {
  password: 'Tr0ub4dor-household',
  body: 'Ключ под ковриком',
  key: 'ab12'.repeat(16),
  token: '12345678:AAbbCCddEEffGGhhIIjjKKllMMnnOOpp',
};

it('writes no password, key or message into its log, and no secret into the profile', async () => {
  const app = launch();
  const page = await app.page();
  await page.waitForSelector('#root > *');
  await page.evaluate(async ({ password, body, key, token }) => {
    await ruredazidar.profileSaveAccount({
      ...{ user: 'mama', domain: 'household.test', password },
      ...{ rememberPassword: true, autoLogin: false },
    });
    await ruredazidar.profileSaveSettings({ telegramBotToken: token });
    console.warn(`<message><body>${body}</body></message>`, `password=${password}`);
    console.error(new Error(`key ${key} of https://household.test/file?token=${token}`));
    setTimeout(() => {
      throw new Error(`bot ${token}, "password": "${password}"`);
    });
    void Promise.reject(new Error(`<body>${body}</body> sealed with ${key}`));
  }, SECRETS);
  await app.waitForLog('UNHANDLED_REJECTION');
  await app.waitForLog('WINDOW_ERROR');
  await app.quit();

  expect(app.log()).toContain('account saved user=mama');
  const written = app.log() + app.profile();
  for (const [name, secret] of Object.entries(SECRETS)) expect(written, name).not.toContain(secret);
});
