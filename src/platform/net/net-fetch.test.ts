/*
 * Exercises the fetch of small answers along each of its routes: the page's own client against a
 * local file server, a desktop host put on the global object, and Android's client replaced by a
 * stub. The expected results fix the shape that callers get, with failures arriving as values and
 * not as rejections. The redirect and file cases call the native functions directly, so they need
 * no phone.
 */
import type { HttpOptions, HttpResponse } from '@capacitor/core';
import { afterEach, expect, it, vi } from 'vitest';
import { getBridge, installSubstitutes } from '../../bridge/bridge';
import { base64ToBytes } from '../../common/bytes';
import { startFileServer } from '../testing/servers';
import { nativeFetchFile, nativeNetFetch } from './native-fetch';
import { platformNetFetch } from './net-fetch';

/** The host that a test puts on the page is gone for the next one. */
afterEach(() => Object.assign(globalThis, { ruredazidar: undefined }));

it('answers in the browser as a host would', async () => {
  const json = { text: '{"name":"Мама"}', headers: { 'content-type': 'application/json' } };
  // The huge file is 100 × 1,048,576 + 1 bytes, one more than 100 MiB.
  const server = await startFileServer({
    '/json': json,
    '/page': { text: '<html>' },
    '/gone': { status: 404, text: '{"why":"expired"}' },
    '/huge': { size: 104_857_601, silentAt: 1 },
    '/closed': { text: 'secret', headers: { 'access-control-allow-origin': 'https://a.test' } },
  });
  // The leading space is deliberate: without trimming, the address would not be handled as the
  // caller meant it.
  const ask = (path: string, responseType?: 'text' | 'arrayBuffer') =>
    platformNetFetch({ url: ` ${server.url}${path}`, responseType });
  const head = { status: 200, contentType: 'application/json' };
  expect(await ask('/json')).toEqual({ ok: true, json: { name: 'Мама' }, ...head });
  expect(await ask('/json', 'text')).toEqual({ ok: true, text: json.text, ...head });
  // The fallback satisfies the type; an answer without base64 still fails the comparison below.
  const { base64 = '' } = await ask('/json', 'arrayBuffer');
  expect(new TextDecoder().decode(base64ToBytes(base64))).toBe(json.text);
  expect(await ask('/page')).toMatchObject({ ok: false, error: expect.stringContaining('JSON') });
  // A refusal keeps its status and its parsed body, so a caller can read the reason.
  expect(await ask('/gone')).toMatchObject({
    ...{ ok: false, status: 404, error: 'HTTP 404: {"why":"expired"}' },
    json: { why: 'expired' },
  });
  expect(await ask('/huge')).toMatchObject({ ok: false, error: 'response too large' });
  // The server allows another origin alone, so the browser withholds the whole answer and there is
  // no status to report.
  const closed = await ask('/closed');
  expect(closed.error).toMatch(/^Браузер не пустил запрос к files\.household\.test: /);
  expect(closed.status).toBeUndefined();
  await server.stop();
});

it('asks for nothing that is empty or at home', async () => {
  // A lone space counts as empty after trimming.
  expect(await platformNetFetch({ url: ' ' })).toEqual({ ok: false, error: 'пустой URL' });
  const refused = { ok: false, error: 'URL not allowed' };
  expect(await platformNetFetch({ url: 'http://192.168.1.1/' })).toEqual(refused);
});

it('reaches the host also where the bridge’s member is this very function', async () => {
  const answer = { ok: true, status: 200, text: 'hello' };
  const netFetch = vi.fn(async () => answer);
  Object.assign(globalThis, { ruredazidar: { platform: 'linux', netFetch } });
  installSubstitutes({ netFetch: platformNetFetch });
  const request = { url: ' https://example.org/ ', responseType: 'text' } as const;
  // If the lookup took the merged bridge instead of the host's own member, this call would run in
  // circles.
  expect(await getBridge().netFetch?.(request)).toEqual(answer);
  // The host gets the request as it was given, spaces included.
  expect(netFetch.mock.calls).toEqual([[request]]);
});

it('follows five redirects on Android, and none home', async () => {
  // The number in the path counts the redirects left: /5 leads to /4 and so on to /0, which
  // answers. The targets are relative, so they must be resolved against the current address; /100
  // leads into a private network.
  const get = vi.fn(async ({ url }: HttpOptions): Promise<HttpResponse> => {
    const left = Number(new URL(url).pathname.slice(1));
    if (left === 0) return { url, status: 200, headers: {}, data: { done: true } };
    const location = left === 100 ? 'http://10.0.0.1/' : `/${left - 1}`;
    return { url, status: 302, headers: { location }, data: '' };
  });
  const ask = (count: number) => nativeNetFetch({ get }, `https://example.org/${count}`, 'json');
  expect(await ask(5)).toMatchObject({ ok: true, json: { done: true } });
  const error = 'слишком много перенаправлений';
  // The sixth redirect is not followed, and its 302 stays in the result.
  expect(await ask(6)).toEqual({ ok: false, status: 302, error });
  get.mockClear();
  expect(await ask(100)).toEqual({ ok: false, status: 302, error: 'URL not allowed' });
  // One request means that the private address was refused before anything was sent to it.
  expect(get).toHaveBeenCalledTimes(1);
});

it('takes a file from Android’s own client', async () => {
  const headers = { 'Content-Type': 'a/b' };
  // The stub hands the body over as base64, which must come out as the original bytes.
  const get = async ({ url }: HttpOptions) => ({ url, status: 200, headers, data: btoa('sealed') });
  const { bytes, ...head } = await nativeFetchFile({ get }, 'https://example.org/file', {});
  expect(new TextDecoder().decode(bytes)).toBe('sealed');
  expect(head).toEqual({ status: 200, contentType: 'a/b', via: 'bridge' });
});
