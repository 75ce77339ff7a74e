import { useEffect, useEffectEvent, useRef, useState } from 'react';

/** Beyond the end of every recording. */
const FAR_AWAY_S = 1e101;
/** So much further than the position goes the slider of a recording of unknown length. */
const AHEAD_S = 0.25;

/** Plays a recording and follows it, also one that doesn't know its own length. */
export function useVoice() {
  const audioRef = useRef<HTMLAudioElement>(null);
  const [isPlaying, setPlaying] = useState(false);
  const [position, setPosition] = useState(0);
  const [total, setTotal] = useState(0);
  const isSeeking = useRef(false);
  const isMeasuring = useRef(false);

  function noteTime(): void {
    const audio = audioRef.current;
    if (!audio || isMeasuring.current) return;
    const { currentTime } = audio;
    if (!isSeeking.current) setPosition(currentTime);
    setTotal((known) => Math.max(known, lengthOf(audio) ?? currentTime + AHEAD_S));
  }

  const follow = useEffectEvent(noteTime);
  useEffect(() => {
    if (!isPlaying) return;
    let frame = requestAnimationFrame(function next() {
      follow();
      frame = requestAnimationFrame(next);
    });
    return () => cancelAnimationFrame(frame);
  }, [isPlaying]);

  /** Only at its end does such a recording say how long it is. */
  function endMeasuring(): void {
    const audio = audioRef.current;
    if (!audio || !isMeasuring.current) return;
    isMeasuring.current = false;
    setTotal(lengthOf(audio) ?? audio.currentTime);
    audio.currentTime = 0;
  }

  return {
    isPlaying,
    position,
    total,
    toggle(): void {
      const audio = audioRef.current;
      if (isPlaying) audio?.pause();
      else audio?.play().catch(() => setPlaying(false));
    },
    seek(seconds: number): void {
      if (audioRef.current) audioRef.current.currentTime = seconds;
      setPosition(seconds);
    },
    setSeeking(seeking: boolean): void {
      isSeeking.current = seeking;
    },
    setSpeed(speed: number): void {
      if (audioRef.current) audioRef.current.playbackRate = speed;
    },
    setVolume(volume: number): void {
      if (audioRef.current) audioRef.current.volume = volume;
    },
    audioProps: {
      ref: audioRef,
      preload: 'auto',
      onPlay: () => setPlaying(true),
      onPause: () => setPlaying(false),
      onLoadedMetadata(): void {
        const audio = audioRef.current;
        if (!audio) return;
        const length = lengthOf(audio);
        if (length !== null) {
          setTotal(length);
          return;
        }
        isMeasuring.current = true;
        audio.currentTime = FAR_AWAY_S;
      },
      onTimeUpdate: endMeasuring,
      onDurationChange(): void {
        if (audioRef.current && lengthOf(audioRef.current) !== null) endMeasuring();
      },
      onEnded(): void {
        const audio = audioRef.current;
        if (!audio || isMeasuring.current) return;
        setTotal(lengthOf(audio) ?? audio.currentTime);
        audio.currentTime = 0;
        setPosition(0);
        setPlaying(false);
      },
    },
  } as const;
}

function lengthOf({ duration }: HTMLAudioElement): number | null {
  return Number.isFinite(duration) && duration > 0 ? duration : null;
}
