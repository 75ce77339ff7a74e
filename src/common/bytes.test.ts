import { expect, it } from 'vitest';
import { base64ToBytes, bytesToBase64, bytesToHex, hexToBytes, utf8ToBase64 } from './bytes';

it('carries any bytes and any text through base64 and hexadecimal', () => {
  const bytes = Uint8Array.from({ length: 40_000 }, (_, index) => index % 256);
  expect(base64ToBytes(bytesToBase64(bytes))).toEqual(bytes);
  expect(hexToBytes(bytesToHex(bytes))).toEqual(bytes);
  expect(new TextDecoder().decode(base64ToBytes(utf8ToBase64('мама 🏠')))).toBe('мама 🏠');
  expect(() => hexToBytes('0g')).toThrow();
  expect(() => base64ToBytes('ключ')).toThrow();
});
