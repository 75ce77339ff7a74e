import { expect, it } from 'vitest';
import { splitPreview } from './preview-parts';

it.each([
  ['Вы: 🖼 Фото', { author: 'Вы', icon: 'image', text: 'Фото' }],
  ['🖼️ Фото', { icon: 'image', text: 'Фото' }],
  ['📎 Смета: 🎤 итог.pdf', { icon: 'attach', text: 'Смета: 🎤 итог.pdf' }],
  ['Купи: хлеб 🎤', { text: 'Купи: хлеб 🎤' }],
  [`${'я'.repeat(41)}: 🎤 Голосовое`, { text: `${'я'.repeat(41)}: 🎤 Голосовое` }],
])('reads "%s" as %o', (preview, parts) => {
  expect(splitPreview(preview)).toEqual(parts);
});
