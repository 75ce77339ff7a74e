import { expect, it } from 'vitest';
import { chatTimeLabel, dayLabel } from './date-labels';

const now = new Date(2024, 4, 15, 12).getTime();

it.each([
  [new Date(2024, 4, 15, 9, 5), '09:05', 'Сегодня'],
  [new Date(2024, 4, 16, 0, 1), '00:01', 'Сегодня'],
  [new Date(2024, 4, 14, 23, 59), 'вчера', 'Вчера'],
  [new Date(2024, 4, 12, 10), 'вс', '12 мая'],
  [new Date(2024, 4, 9, 10), 'чт', '9 мая'],
  [new Date(2024, 4, 8, 10), '08.05', '8 мая'],
  [new Date(2023, 11, 31, 10), '31.12.23', '31 декабря 2023'],
])('says of %s "%s" in the chat list and "%s" between messages', (time, inList, between) => {
  expect(chatTimeLabel(time.getTime(), now)).toBe(inList);
  expect(dayLabel(time.getTime(), now)).toBe(between);
});

it('says nothing of a chat without a time', () => {
  expect([undefined, Number.NaN].map((time) => chatTimeLabel(time, now))).toEqual(['', '']);
});
