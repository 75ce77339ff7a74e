/*
 * Puts the making of a connection into words for the log that is passed in. reportServers
 * describes the server list, while reportConnection returns handlers with the names and arguments
 * of the MediaEngine hooks, which share one memory of the address types already logged.
 */
import { hasTurn, type IceServer, listUrls } from './ice-servers';
import type { LogStep } from './report';

/** Nobody answers at an address that the browser has tried for itself; that tells nothing. */
const UNREACHABLE = 701;

/**
 * Types not listed here, such as host, get the fallback note in onIceCandidate.
 */
const CANDIDATE_NOTES: Readonly<Record<string, string>> = {
  relay: 'через TURN – соединится и через мобильный интернет',
  srflx: 'внешний адрес виден',
};

export function reportServers(servers: readonly IceServer[], log: LogStep): void {
  const urls = listUrls(servers);
  log('info', `серверы связи (${urls.length}):`, urls);
  if (hasTurn(servers)) return;
  const hint = 'соединение получится только в одной сети или при простом NAT';
  log('error', `TURN отсутствует: ${hint}`);
}

/** Writes down how one connection comes about. */
export function reportConnection(log: LogStep) {
  // Belongs to one connection. A device can have several addresses of one type, and each type is
  // logged once.
  const found = new Set<string>();
  return {
    onIceCandidate({ type }: RTCIceCandidate): void {
      if (!type || found.has(type)) return;
      found.add(type);
      const note = CANDIDATE_NOTES[type] ?? 'только своя сеть';
      log(type === 'relay' ? 'ok' : 'info', `найден адрес: ${type} (${note})`);
    },
    onIceCandidateError({ url, errorCode, errorText }: RTCPeerConnectionIceErrorEvent): void {
      if (errorCode === UNREACHABLE) return;
      // Cuts the query: "turn:host?transport=udp" becomes "turn:host". A missing or empty url gets
      // the general words.
      const server = url?.split('?')[0] || 'сервер связи';
      const text = errorText ? `, ${errorText}` : '';
      log('error', `сервер связи отказал: ${server} (код ${errorCode}${text})`);
    },
    onConnectionState(state: RTCPeerConnectionState): void {
      log(levelOf(state), `состояние соединения: ${state}`);
    },
    onIceConnectionState(state: RTCIceConnectionState): void {
      log(levelOf(state), `ICE: ${state}`);
    },
  };
}

function levelOf(state: string): 'ok' | 'error' | 'info' {
  // "completed" exists for ICE states alone; both kinds of state come through here.
  if (state === 'connected' || state === 'completed') return 'ok';
  return state === 'failed' ? 'error' : 'info';
}
