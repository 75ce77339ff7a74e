import type { MediaDescription } from 'sdp-transform';

// Browsers offer whatever they can do. All of it fills 20 KB once it is sealed, and the servers of
// families take 10 KB a second: each further line here delays the first word of every call.

const FEEDBACK = ['transport-cc', 'nack', 'nack pli'];
const EXTENSIONS = /transport-wide-cc|sdes:mid$|video-orientation$/;

type Codec = MediaDescription['rtp'][number];

/** One codec for sound, and for pictures one that all have and one that phones have a chip for. */
export function neededCodecs({ rtp, fmtp }: MediaDescription): Codec[] {
  const parameters = new Map(fmtp.map(({ payload, config }) => [payload, config]));
  const chosen = rtp.filter(({ codec, payload }) => {
    const isBaseline = /packetization-mode=1\b.*profile-level-id=42e0/i;
    return /^(opus|vp8)$/i.test(codec) || isBaseline.test(parameters.get(payload) ?? '');
  });
  const repeats = new Set(chosen.map(({ payload }) => `apt=${payload}`));
  const needed = rtp.filter(
    (codec) => chosen.includes(codec) || repeats.has(parameters.get(codec.payload) ?? ''),
  );
  return chosen.length > 0 ? needed : rtp;
}

/** Which packets came, which are missed, and when a picture can't be built on any more. */
export function neededFeedback({ rtcpFb = [] }: MediaDescription) {
  return rtcpFb.filter(({ type, subtype }) =>
    FEEDBACK.includes(subtype ? `${type} ${subtype}` : type),
  );
}

/** When a packet left, what it belongs to, and how a phone is held. */
export function neededExtensions({ ext = [] }: MediaDescription) {
  return ext.filter(({ uri }) => EXTENSIONS.test(uri));
}
