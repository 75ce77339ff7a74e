/*
 * Checks that settings reached through withMode, withHd and withSound give the expected capture
 * parameters and the expected line of text. Each row holds the settings first, then the expected
 * values in the order of the callback's parameters.
 */
import { expect, it } from 'vitest';
import {
  describeMode,
  FIRST_SCREEN_SETTINGS as FIRST,
  screenChoice,
  withHd,
  withMode,
  withSound,
} from './screen-mode';

/**
 * Entering the cinema mode also sets hd, and hd survives leaving it. That is why going on to
 * 'detail' expects 'source', while 'detail' straight from the first settings expects '720p'.
 */
const CINEMA = withMode(FIRST, 'cinema');

it.each([
  [FIRST, '720p', 30, 'motion', false, 'Плавно · 720p · 30 к/с'],
  [withHd(FIRST, true), '1080p', 30, 'motion', false, 'Плавно · 1080p · 30 к/с'],
  [CINEMA, '1080p', 30, 'motion', true, 'Кино · 1080p · 30 к/с · со звуком компьютера'],
  [withMode(FIRST, 'detail'), '720p', 5, 'detail', false, 'Чёткий текст · 720p · 5 к/с'],
  // Whoever leaves the film, by whatever control, leaves its sound.
  [withMode(CINEMA, 'detail'), 'source', 5, 'detail', false, 'Чёткий текст · исходное · 5 к/с'],
  [withHd(CINEMA, false), '720p', 30, 'motion', false, 'Плавно · 720p · 30 к/с'],
  [withSound(CINEMA, false), '1080p', 30, 'motion', false, 'Плавно · 1080p · 30 к/с'],
  [
    { ...withMode(withSound(FIRST, true), 'custom'), customFrameRate: 15 as const },
    ...(['720p', 15, 'detail', true, 'Свои · 720p · 15 к/с'] as const),
  ],
])('%#: captures what its line says', (settings, resolution, frameRate, hint, audio, line) => {
  expect(screenChoice(settings)).toEqual({ resolution, frameRate, contentHint: hint, audio });
  expect(describeMode(settings)).toBe(line);
});
