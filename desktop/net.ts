/*
 * Makes HTTP and HTTPS requests over sockets that it opens itself, so that Chromium's flags decide
 * where a connection goes and which certificates count. The flags are read anew for each request.
 * `end` starts the first hop, `#ask` repeats itself for each redirect that a listener agrees to,
 * and `#connect` supplies the socket of each hop. Listeners must call `followRedirect` while the
 * `redirect` event is being emitted; later is too late.
 */
import { createHash, type X509Certificate } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { type ClientRequest as NodeRequest, request } from 'node:http';
import { connect as connectPlain } from 'node:net';
import { networkInterfaces } from 'node:os';
import type { Duplex } from 'node:stream';
import { connect as connectSecure } from 'node:tls';
import type { ClientRequest, ClientRequestConstructorOptions } from 'electron';
import { app } from './app';
import { defaultSession } from './display-capture';
import { createHostRules, type Place } from './host-rules';

type Members = 'abort' | 'end' | 'followRedirect';
type Done = (error: Error | null, socket: Duplex) => void;

const MOST_REDIRECTS = 20;
const RULES = '--host-resolver-rules=';
const TRUSTED_KEYS = '--ignore-certificate-errors-spki-list=';

export const net = {
  request: createRequest(() => app.surroundings().flags),
  // True as soon as one network interface has an address beyond loopback. Whether anything can be
  // reached through it isn't tested.
  isOnline: () =>
    Object.values(networkInterfaces()).some((addresses) =>
      addresses?.some((address) => !address.internal),
    ),
};

/** Nothing is stored between requests, so all other sessions are alike. */
export const session = { defaultSession, fromPartition: () => ({}) };

/** Finds and trusts the servers that a Chromium with these flags finds and trusts. */
export function createRequest(flags: () => readonly string[]) {
  return (options: ClientRequestConstructorOptions) =>
    new Request(options, flags()) as unknown as ClientRequest;
}

/** Asks at every redirect, as with Electron's "manual", and follows it with a GET. */
class Request extends EventEmitter implements Pick<ClientRequest, Members> {
  readonly #url: URL;
  readonly #method: string;
  readonly #headers: Record<string, string>;
  readonly #placeOf: (host: string, port: number) => Place;
  readonly #trustedKeys: readonly string[];
  #asked: NodeRequest | null = null;
  #redirects = 0;
  /**
   * Consent to one redirect. It is reset before each `redirect` event, so an earlier yes doesn't
   * count for the next hop.
   */
  #isFollowing = false;
  #isAborted = false;

  constructor(options: ClientRequestConstructorOptions, flags: readonly string[]) {
    super();
    // When a flag is given twice, the last one wins. For '--host-resolver-rules=MAP a b' this
    // returns 'MAP a b'.
    const flag = (name: string) =>
      flags.findLast((given) => given.startsWith(name))?.slice(name.length) ?? '';
    const { url, protocol = 'http:', hostname, port, path = '/', headers = {} } = options;
    this.#url = new URL(url ?? `${protocol}//${hostname}${port ? `:${port}` : ''}${path}`);
    this.#method = options.method ?? 'GET';
    this.#headers = headers as Record<string, string>;
    this.#placeOf = createHostRules(flag(RULES));
    this.#trustedKeys = flag(TRUSTED_KEYS).split(',');
  }

  end(body?: string | Buffer): ClientRequest {
    this.#ask(this.#url, this.#method, body);
    return this as unknown as ClientRequest;
  }

  followRedirect(): void {
    this.#isFollowing = true;
  }

  abort(): void {
    if (this.#isAborted) return;
    this.#isAborted = true;
    this.#asked?.destroy();
    // Emitted a tick later, so that a listener added right after `abort()` still hears it.
    process.nextTick(() => this.emit('abort'));
  }

  #ask(url: URL, method = 'GET', body?: string | Buffer): void {
    // Without an agent, Node.js leaves the socket to this function. That lets the plain `http`
    // client speak over TLS as well, and gives each hop a connection of its own.
    const createConnection = (_options: unknown, done: Done) => this.#connect(url, done);
    const path = url.pathname + url.search;
    // The host comes last and names the URL's server, even when the rules send the connection
    // elsewhere.
    const headers = { ...this.#headers, host: url.host };
    const asked = request({ method, path, headers, createConnection });
    this.#asked = asked;
    asked.end(body);
    asked.on('error', (error) => {
      // Destroying the request can raise an error of its own, which isn't news after an abort.
      if (!this.#isAborted) this.emit('error', error);
    });
    asked.on('response', (response) => {
      const { statusCode = 0, headers } = response;
      // A 3xx answer without a location, such as a usual 304, is a response like any other.
      if (statusCode < 300 || statusCode >= 400 || !headers.location) {
        this.emit('response', response);
        return;
      }
      response.destroy();
      const target = new URL(headers.location, url);
      this.#isFollowing = false;
      this.emit('redirect', statusCode, 'GET', target.href, headers);
      // `emit` runs its listeners before it returns, so by now they have followed, aborted or done
      // neither.
      if (this.#isAborted) return;
      if (!this.#isFollowing) this.emit('error', new Error('Redirect was cancelled'));
      else if (++this.#redirects > MOST_REDIRECTS) {
        this.emit('error', new Error('net::ERR_TOO_MANY_REDIRECTS'));
      } else this.#ask(target);
    });
  }

  /**
   * Returns nothing on purpose. Node.js would use a returned socket at once, but the request must
   * wait until `done` hands one over.
   */
  #connect(url: URL, done: Done): undefined {
    const isSecure = url.protocol === 'https:';
    // A URL keeps an IPv6 address in brackets, while sockets want '::1' rather than '[::1]'.
    const hostname = url.hostname.replace(/^\[(.*)\]$/, '$1');
    // What it throws becomes an error of the request.
    const place = this.#placeOf(hostname, Number(url.port) || (isSecure ? 443 : 80));
    if (!isSecure) {
      done(null, connectPlain(place));
      return;
    }
    // Nothing is said before the server has been recognised.
    const socket = connectSecure({ ...place, servername: hostname, rejectUnauthorized: false });
    socket.once('error', (error) => done(error, socket));
    socket.once('secureConnect', () => {
      const certificate = socket.getPeerX509Certificate();
      // Either the normal certificate check succeeds, or the server's own key is on the list. A
      // listed key is enough whatever the reason for which the check failed.
      if (socket.authorized || (certificate && this.#trustedKeys.includes(keyOf(certificate)))) {
        done(null, socket);
      } else socket.destroy(new Error('net::ERR_CERT_AUTHORITY_INVALID'));
    });
  }
}

/**
 * Hashes the public key and not the certificate, so a renewed certificate with the same key still
 * matches the list.
 */
function keyOf({ publicKey }: X509Certificate): string {
  const key = publicKey.export({ type: 'spki', format: 'der' });
  return createHash('sha256').update(key).digest('base64');
}
