import { Failure } from './failure';

/** Without WebRTC, as on iPhones in lockdown mode, a browser connects nobody and never will. */
export function canCall(): boolean {
  return typeof RTCPeerConnection === 'function';
}

/** Fails at once what could only fail later, when others have been told of it. */
export function requireCalls(): void {
  if (!canCall()) throw new Failure('calls_unsupported');
}
