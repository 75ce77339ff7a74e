import { hasTurn, type IceServer, listUrls } from './ice-servers';
import { logCallStep } from './report';

/** Nobody answers at an address that the browser has tried for itself; that tells nothing. */
const UNREACHABLE = 701;

const CANDIDATE_NOTES: Readonly<Record<string, string>> = {
  relay: 'через TURN – соединится и через мобильный интернет',
  srflx: 'внешний адрес виден',
};

export function reportServers(servers: readonly IceServer[]): void {
  const urls = listUrls(servers);
  logCallStep('info', `серверы связи (${urls.length}):`, urls);
  if (hasTurn(servers)) return;
  const hint = 'соединение получится только в одной сети или при простом NAT';
  logCallStep('error', `TURN отсутствует: ${hint}`);
}

/** Writes down how one connection comes about. */
export function reportConnection() {
  const found = new Set<string>();
  return {
    onIceCandidate({ type }: RTCIceCandidate): void {
      if (!type || found.has(type)) return;
      found.add(type);
      const note = CANDIDATE_NOTES[type] ?? 'только своя сеть';
      logCallStep(type === 'relay' ? 'ok' : 'info', `найден адрес: ${type} (${note})`);
    },
    onIceCandidateError({ url, errorCode, errorText }: RTCPeerConnectionIceErrorEvent): void {
      if (errorCode === UNREACHABLE) return;
      const server = url?.split('?')[0] || 'сервер связи';
      const text = errorText ? `, ${errorText}` : '';
      logCallStep('error', `сервер связи отказал: ${server} (код ${errorCode}${text})`);
    },
    onConnectionState(state: RTCPeerConnectionState): void {
      logCallStep(levelOf(state), `состояние соединения: ${state}`);
    },
    onIceConnectionState(state: RTCIceConnectionState): void {
      logCallStep(levelOf(state), `ICE: ${state}`);
    },
  };
}

function levelOf(state: string): 'ok' | 'error' | 'info' {
  if (state === 'connected' || state === 'completed') return 'ok';
  return state === 'failed' ? 'error' : 'info';
}
