import type { CryptoWorkerReply, CryptoWorkerRequest } from '../common/crypto-requests';
import { createRequestHandler } from './operations';

const answer = createRequestHandler();

// Every operation runs to its end before the next message is taken, so none sees another half-way.
self.onmessage = ({ data }: MessageEvent<CryptoWorkerRequest>) => self.postMessage(answer(data));

// An answer to no request: only now does the time begin that each of them may take.
self.postMessage({ id: 0, ok: true } satisfies CryptoWorkerReply);
