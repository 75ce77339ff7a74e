/*
 * Turns the running call into what the drawings need: a quality and two functions that read the
 * loudness. While the call is connecting or active, the streams are handed to the two voices, and
 * statistics are polled every 1.5 seconds. Each sample gives both voices a level to aim at and
 * moves the quality state on.
 */
import { useEffect, useState } from 'react';
import type { CallStats } from '../../../media/peer/call-stats';
import { callController } from '../../controller';
import type { CallSession } from '../../types';
import { useCallView } from '../call-view';
import {
  type CallQuality,
  type CallQualityState,
  classifyCallSample,
  FIRST_QUALITY,
  stepCallQuality,
} from './quality';
import { createVoice } from './voice';

const CALL_VISUAL_POLL_MS = 1_500;

export interface CallVisual {
  quality: CallQuality;
  /** How loud each speaks, from 0 to 1. Always the same functions: drawings ask with every frame. */
  readLevel: () => number;
  readMyLevel: () => number;
}

/** How the connection feels, and who speaks. */
export function useCallVisual({ state }: CallSession): CallVisual {
  const isConnected = state === 'active' || state === 'connecting';
  const remoteStream = useCallView((view) => view.remoteStream);
  const localStream = useCallView((view) => view.localStream);
  // Created once per mount and kept in state, so the read functions handed out stay the same
  // between renders.
  const [peer] = useState(() => createVoice(CALL_VISUAL_POLL_MS));
  const [me] = useState(() => createVoice(CALL_VISUAL_POLL_MS));
  const [quality, setQuality] = useState<CallQuality>('good');

  useEffect(() => {
    // What hear returns serves as the effect's cleanup, so it runs before another stream is heard.
    if (isConnected && remoteStream) return peer.hear(remoteStream);
  }, [isConnected, remoteStream, peer]);
  useEffect(() => {
    if (isConnected && localStream) return me.hear(localStream);
  }, [isConnected, localStream, me]);
  useEffect(() => {
    if (!isConnected) return;
    return followStats((now, { quality }) => {
      // Levels are tripled and capped: 0.2 becomes 0.6, 0.5 becomes 1, and a missing level counts
      // as silence.
      peer.aim(Math.min(1, 3 * (now.remoteAudioLevel ?? 0)));
      me.aim(Math.min(1, 3 * (now.localAudioLevel ?? 0)));
      setQuality(quality);
    });
  }, [isConnected, peer, me]);
  // The state keeps its last quality after the call ends, so 'poor' counts only while connected.
  const isPoor = isConnected && quality === 'poor';
  return { quality: isPoor ? 'poor' : 'good', readLevel: peer.read, readMyLevel: me.read };
}

function followStats(onSample: (now: CallStats, state: CallQualityState) => void): () => void {
  // Belongs to one run of polling: a new connection starts with no earlier sample and with
  // FIRST_QUALITY.
  let before: CallStats | null = null;
  let state = FIRST_QUALITY;
  let isOver = false;

  async function sample(): Promise<void> {
    if (document.hidden) return;
    const now = await callController.peekStats();
    // The effect may have been cleaned up during the wait, and a late sample must not set state
    // then. Without statistics, the earlier sample stays as the one to compare with.
    if (!now || isOver) return;
    state = stepCallQuality(state, classifyCallSample(before, now), performance.now());
    // Comes after the classification, which would otherwise compare the sample with itself.
    before = now;
    onSample(now, state);
  }

  void sample();
  const timer = setInterval(() => void sample(), CALL_VISUAL_POLL_MS);
  return () => {
    isOver = true;
    clearInterval(timer);
  };
}
