import { beforeAll } from 'vitest';
import { figure, timed } from '../../../bench/figure';
import { typeInto } from '../../platform/testing/typing';
import { drawChat, fillChat, makeMessages, nextFrame, preparePage } from './household.fixture';

const MESSAGES = 5000;
const SCREENFUL = 20;

const messages = makeMessages(0, MESSAGES);

beforeAll(preparePage);

/** From the choice of a chat to its first painted frame. */
figure('chat.open', {
  rounds: 9,
  value() {
    fillChat(messages);
    return timeOpening(drawChat);
  },
  baseline: () => timeOpening(openPlainPage),
});

/** What one letter costs until it is painted, when it came at the beginning of a frame. */
figure('chat.type', {
  value() {
    fillChat(messages);
    return typeInto(drawChat);
  },
  baseline: () => typeInto(openPlainPage),
});

/** The rows of text that have a place on the screen, and a field, with nothing behind them. */
function openPlainPage(): () => void {
  const page = document.body.appendChild(document.createElement('div'));
  const rows = page.appendChild(document.createElement('div'));
  rows.style.cssText = 'height: 600px; overflow: auto';
  rows.append(
    ...messages.slice(-SCREENFUL).map(({ body }) => {
      const row = document.createElement('div');
      row.textContent = body;
      return row;
    }),
  );
  page.append(document.createElement('textarea'));
  rows.scrollTop = rows.scrollHeight;
  return () => page.remove();
}

async function timeOpening(open: () => () => void): Promise<number> {
  await nextFrame();
  let close = () => {};
  const passedMs = await timed(async () => {
    close = open();
    await nextFrame();
  });
  close();
  return passedMs;
}
