/*
 * Checks problem reports by replacing fetch and reading the JSON that would have gone out. The
 * cases cover what is cut from the text, how the log's tail and the byte limit shorten it, and
 * what the caller hears when the server refuses or can't be reached. The spies and the session
 * store outlive a case, so both are reset after each one.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { appLog } from '../platform/log';
import { redactReportText, sendProblemReport } from './problem-report';

afterEach(() => {
  vi.restoreAllMocks();
  useSession.setState({ jid: null });
});

/**
 * Each call gets a new Response, because the body of one can be read only once. After two reports
 * in a case, `sent` gives the second.
 */
function makeEndpoint(status = 200, answer = '') {
  const post = vi
    .spyOn(window, 'fetch')
    .mockImplementation(async () => new Response(answer, { status }));
  return {
    get sent() {
      return JSON.parse(String(post.mock.lastCall?.[1]?.body));
    },
  };
}

const request = { kind: 'omemo', title: 'Нет ключа', text: 'текст' } as const;
const bytes = (text: string) => new TextEncoder().encode(text).length;

describe('sendProblemReport', () => {
  it('sends who, what and where, with every secret cut out', async () => {
    const endpoint = makeEndpoint();
    useSession.setState({ jid: bareJid('anna@household.test') });
    // 96 hex digits, more than the 80 that the pattern for a link's key asks for. The token below
    // has 9 digits and 36 characters, where at least 8 and 30 are needed.
    const key = 'ab'.repeat(48);
    const secrets = [
      `aesgcm://share.test/a.png#${key}`,
      `123456789:${'Ab_-'.repeat(9)}`,
      'лисичка',
    ];
    const text = `${secrets[0]} и ${secrets[1]} и {"passwordPlain": "${secrets[2]}"}`;
    const answer = await sendProblemReport({ ...request, text, extra: { password: 'x', step: 3 } });
    expect(answer).toEqual({ ok: true });
    expect(endpoint.sent).toMatchObject({
      v: 1,
      user: 'anna@household.test',
      kindLabel: 'Шифрование',
      app: { platform: 'web' },
      extra: { password: '[redacted]', step: 3 },
    });
    // The key is looked for by itself too: a link that is merely broken up could still give it
    // away.
    for (const secret of [...secrets, key]) expect(endpoint.sent.body).not.toContain(secret);
  });

  it('names nobody but its sender', async () => {
    const endpoint = makeEndpoint();
    useSession.setState({ jid: bareJid('anna@household.test') });
    const text = [
      'от anna@household.test/desk к papa@household.test, Papa@household.test/phone',
      '{"room":"dacha@groups.household.test/Мама Оля","file":"node_modules/@noble/x.js"}',
      'at run@file://localhost/app.js:1:2',
    ];
    await sendProblemReport({ ...request, text: text.join('\n') });
    expect(endpoint.sent.body.split('\n').slice(0, 2)).toEqual([
      'от anna@household.test/desk к <адрес 1>, <адрес 1>',
      '{"room":"<адрес 2>","file":"node_modules/@noble/x.js"}',
    ]);
    // The package path and the stack line have an @ as well, but neither is an address, so no
    // third number may be given out.
    expect(endpoint.sent.body).not.toContain('адрес 3');
  });

  it('adds the last 1500 lines of the log, and says when the rest is missing', async () => {
    const endpoint = makeEndpoint();
    const lines = Array.from({ length: 1501 }, (_, index) => `строка ${index}`);
    // Without its first line the log has exactly 1500 lines and goes out whole, with no note. With
    // all 1501, "строка 0" is dropped and the note appears.
    const log = vi.spyOn(appLog, 'getText').mockReturnValue(lines.slice(1).join('\n'));
    await sendProblemReport({ ...request, withAppLog: true });
    expect(endpoint.sent.body).toMatch(/^текст\n\n===== Общий журнал приложения =====\nстрока 1\n/);
    log.mockReturnValue(lines.join('\n'));
    await sendProblemReport({ ...request, withAppLog: true });
    expect(endpoint.sent.body).toContain('показаны последние 1500 строк из 1501\nстрока 1\n');
    expect(endpoint.sent.user).toBe('не вошёл');
  });

  it('cuts a body above 400,000 bytes, never inside a character', async () => {
    const endpoint = makeEndpoint();
    // Four bytes for each sign make exactly 400,000, which is still allowed.
    const whole = '🪐'.repeat(100_000);
    await sendProblemReport({ ...request, text: whole });
    expect(endpoint.sent.body).toBe(whole);
    await sendProblemReport({ ...request, text: `я${whole}` });
    const [kept, note] = endpoint.sent.body.split('\n');
    expect(note).toBe('…дальше обрезано, отчёт был слишком длинным');
    // A cut leaves 399,800 bytes for the text. The two of "я" and 99,949 signs of four make
    // 399,798, and the last two bytes can't hold another sign.
    expect(bytes(kept)).toBe(399_798);
    expect(kept.endsWith('🪐')).toBe(true);
  });

  it.each([
    [429, 'Отчётов пришло слишком много, попробуйте позже'],
    [502, 'сервер ответил 502'],
  ])('explains a refusal with status %i', async (status, error) => {
    // The server's page is not for the user: the message has only the status.
    makeEndpoint(status, '<h1>Bad Gateway</h1>');
    expect(await sendProblemReport(request)).toEqual({ ok: false, error });
  });

  it('answers also when the network is gone', async () => {
    vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('Failed to fetch'));
    const error = 'нет связи с сервером';
    expect(await sendProblemReport(request)).toEqual({ ok: false, error });
  });
});

it('leaves ordinary words and numbers of a report alone', () => {
  // The time and the device number look a little like a token and a key but are far too short, and
  // the password is only spoken of, not given.
  const text = 'Звонок в 12:34, устройство 550e8400, пароль не менялся';
  expect(redactReportText(text)).toBe(text);
});
