import { renderToStaticMarkup } from 'react-dom/server';
import { expect, it } from 'vitest';
import { startPhone } from '../../bridge/testing/phone';
import { useChatPrefs } from '../../chats/chat-prefs';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { openContactCard, parseContactCard } from './contact-card';
import { makeMessage } from './household.fixture';
import { closeGaps, highlightMatches, linkify, matchesSearch } from './text-parts';

/** Links as [text], marks as *text*. */
function plain(parts: ReturnType<typeof linkify>): string {
  return renderToStaticMarkup(parts)
    .replace(/<a [^>]*href="([^"]*)"[^>]*>(.*?)<\/a>/g, (_, href, text) =>
      href === text ? `[${text}]` : 'another address',
    )
    .replace(/<mark[^>]*>(.*?)<\/mark>/g, '*$1*');
}

it.each([
  ['Без ссылок', 'Без ссылок'],
  ['(смотри https://dom.ru/a).', '(смотри [https://dom.ru/a]).'],
  ['HTTP://a.ru, https://b.ru/?q=1;', '[HTTP://a.ru], [https://b.ru/?q=1];'],
  ['https://сбербанк.рф:8443/вход', '[https://сбербанк.рф:8443/вход]'],
  // Letters that look like others: a slash, and a Russian "а".
  ['https://bank.test⁄login.a.ru/x', '[https://bank.xn--testlogin-tn0e.a.ru/x]'],
  ['https://bаnk.test/x https://сосо.ru', '[https://xn--bnk-6cd.test/x] [https://xn--n1aahb.ru]'],
  ['https://:bank.test@a.ru', 'https://:bank.test@a.ru'],
  ['javascript:alert(1) aesgcm://a.ru/b#key', 'javascript:alert(1) aesgcm://a.ru/b#key'],
])('makes links of the web addresses in "%s"', (text, expected) => {
  expect(plain(linkify(text))).toBe(expected);
});

it('shows the address that a link opens, whatever turns the words around it', () => {
  const box = document.body.appendChild(document.createElement('p'));
  box.innerHTML = renderToStaticMarkup(linkify('Тут: \u202ehttps://a.test/tset.knab//:sptth'));
  const letters = box.querySelector('a')?.firstChild as Text;
  const left = [0, letters.length - 1].map((at) => {
    const letter = document.createRange();
    letter.setStart(letters, at);
    letter.setEnd(letters, at + 1);
    return letter.getBoundingClientRect().left;
  });
  box.remove();
  expect(left[0]).toBeLessThan(left[1] ?? 0);
  const others = 'https://bank.test@a.test/ https://a.test/\u202etset.knab';
  expect(plain(linkify(others))).toBe('https://bank.test@a.test/ [https://a.test/]\u202etset.knab');
});

it('leads nobody from a message to the phone’s own files, which would run as the client', () => {
  const { host, hostname } = location;
  const file = '/_capacitor_file_/storage/emulated/0/Documents/card.html';
  const addresses = [hostname, hostname.toUpperCase(), host, `dom.ru@${hostname}`];
  const text = addresses.map((address) => `https://${address}${file}`).join(' ');
  const phone = startPhone();
  expect(plain(linkify(`${text} https://dom.ru/`))).toBe(`${text} [https://dom.ru/]`);
  phone.stop();
});

it('reads the longest text in no time', { timeout: 10_000 }, () => {
  const text = `https://a.ru${'.'.repeat(200_000)}`;
  expect(plain(linkify(`${text}b`))).toBe(`[${text}b]`);
  expect(plain(linkify(text)).startsWith('[https://a.ru]..')).toBe(true);
});

it('hides nothing behind empty lines', () => {
  const gap = ' \n\u2800\n\u200d\n'.repeat(1000);
  expect(closeGaps(`Верну.\n\n${gap}Если захочу`).split('\n')).toHaveLength(5);
  expect(closeGaps('Список:\n\nхлеб\n\n\nсыр')).toBe('Список:\n\nхлеб\n\n\nсыр');
});

it('keeps a text within its bubble', () => {
  expect(closeGaps(`е${'\u0305'.repeat(90)} й`)).toBe(`е${'\u0305'.repeat(4)} й`);
});

it('marks what is searched for as it is written', () => {
  expect(plain(highlightMatches('Дом, дома и ДОМ', ' ДОМ '))).toBe('*Дом*, *дом*а и *ДОМ*');
  expect(highlightMatches('Дом', 'кот')).toBe('Дом');
});

it('searches what people read, and never the key in a link', () => {
  const photo = makeMessage(1, {
    mediaKind: 'image',
    mediaUrl: 'aesgcm://share.test/a.jpg#0123secret',
    body: 'aesgcm://share.test/a.jpg#0123secret',
    fileName: 'Дача.jpg',
    mucNick: 'Боря',
  });
  const hits = ['дача', 'фото', 'боря', 'secret', 'aesgcm', ' '].filter((query) =>
    matchesSearch(photo, query),
  );
  expect(hits).toEqual(['дача', 'фото', 'боря']);
  expect(matchesSearch(makeMessage(2, { body: 'дача', retracted: true }), 'дача')).toBe(false);
  useSession.getState().setContacts([{ jid: bareJid('boris@household.test'), name: 'Папа' }]);
  const fromPapa = makeMessage(3, { mucNick: 'b', author: 'boris@household.test' });
  expect(matchesSearch(fromPapa, 'папа')).toBe(true);
});

it('reads a contact card, and lets nobody borrow a name by it', () => {
  const card = '📇 Контакт: Мастер Коля\nxmpp:Kolya.Pechi@Household.Test';
  expect(parseContactCard(card)).toEqual({
    jid: 'kolya.pechi@household.test',
    name: 'Мастер Коля',
  });
  expect(parseContactCard('Контакт: Коля\nXMPP:kolya@dom.ru')).toEqual({ jid: 'kolya@dom.ru' });
  expect(parseContactCard('Напиши Коле')).toBeNull();

  const { reset, setOnline, setContacts } = useSession.getState();
  reset();
  setOnline('anna@household.test/desk');
  setContacts([
    { jid: bareJid('mama@household.test'), name: 'Мама', lastPreview: 'Люблю!', lastTs: 1 },
  ]);
  openContactCard(bareJid('mama@household.test'), 'Злая соседка');
  openContactCard(bareJid('kolya@household.test'), 'Мастер Коля');
  const { contacts, activeJid } = useSession.getState();
  const names = contacts.map((contact) => useChatPrefs.getState().displayName(contact));
  expect(names).toEqual(['kolya@household.test (Мастер Коля)', 'Мама']);
  expect(contacts[1]).toMatchObject({ lastPreview: 'Люблю!', lastTs: 1 });
  expect(activeJid).toBe('kolya@household.test');
});
