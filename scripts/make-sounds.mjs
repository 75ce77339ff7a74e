// Makes the sounds in public/sounds. Needs ffmpeg, and for the greeting festival with festvox-ru.
// node scripts/make-sounds.mjs [NAMES]
import { execFileSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const FOLDER = fileURLToPath(new URL('../public/sounds', import.meta.url));
const RATE = 48_000;
/** How loud each sound is at its loudest, in LUFS over 400 ms. */
const LOUDNESS = -20;
/** Also for bad ears in the next room: little more would fit into a file. */
const RING_LOUDNESS = -14;
const LOUDNESS_WINDOW_S = 0.4;
const FADE_S = 0.03;
const GREETING = 'Орванта на связи';

/** Overtones as [ratio, level, share of the decay]. */
const SOFT = [
  [1, 1, 1],
  [2, 0.12, 0.6],
  [3, 0.04, 0.4],
];
const GLASS = [
  [1, 1, 1],
  [2.01, 0.3, 0.7],
  [3.02, 0.14, 0.45],
  [5.4, 0.05, 0.2],
];
const [E4, A4, B4, C5, D5, E5, G5, A5, B5, D6, E6] = [
  329.63, 440, 493.88, 523.25, 587.33, 659.26, 783.99, 880, 987.77, 1174.66, 1318.51,
];

/** Each note: when it begins, its pitch and how long it takes to fade, in seconds. */
const SOUNDS = {
  'msg-sonar': {
    length: 1.7,
    echo: 0.5,
    notes: [0, 0.34, 0.68].map((at, turn) => ({
      ...{ at, hz: B5, bend: 0.97, decay: 0.55, level: 0.35 ** turn, tone: SOFT },
    })),
  },
  'msg-orvanta-beep': {
    length: 0.7,
    echo: 0.15,
    notes: [
      { at: 0, hz: E5, decay: 0.16, tone: SOFT },
      { at: 0.11, hz: B5, decay: 0.3, tone: SOFT },
    ],
  },
  'msg-chime': {
    length: 1.9,
    echo: 0.4,
    notes: [G5, B5, D6, E6].map((hz, turn) => ({
      ...{ at: turn * 0.09, hz, decay: 0.9, level: 0.8, tone: GLASS },
    })),
  },
  'msg-blip': {
    length: 0.55,
    echo: 0.12,
    notes: [{ at: 0, hz: D5, bend: 1.5, decay: 0.2, tone: SOFT }],
  },
  'call-beacon': {
    loudness: RING_LOUDNESS,
    length: 4,
    echo: 0.6,
    notes: [0, 0.5, 1, 1.5].map((at, turn) => ({
      ...{ at, hz: turn % 2 ? A4 : E5, attack: 0.04, decay: 0.8, tone: SOFT },
    })),
  },
  'call-telemetry': {
    loudness: RING_LOUDNESS,
    length: 3.6,
    echo: 0.25,
    notes: [A5, E5, A5, B5, E5, A5, D6, B5, 0, A5, E5, B5, D6].flatMap((hz, turn) =>
      hz ? { at: turn * 0.14, hz, decay: 0.18, tone: SOFT } : [],
    ),
  },
  'call-arpeggio': {
    loudness: RING_LOUDNESS,
    length: 4.8,
    echo: 0.4,
    notes: [A4, C5, E5, G5, B5, G5, E5, C5, A4, D5, E5, A5, B5, A5, E5, D5].map((hz, turn) => ({
      ...{ at: turn * 0.2, hz, decay: 0.7, level: turn % 4 ? 0.7 : 1, tone: GLASS },
    })),
  },
  'call-hangup': {
    length: 0.9,
    echo: 0.15,
    notes: [
      { at: 0, hz: B4, decay: 0.25, tone: SOFT },
      { at: 0.17, hz: E4, decay: 0.4, tone: SOFT },
    ],
  },
  'boot-orvanta': {
    length: 2.9,
    echo: 0.35,
    says: { at: 0.35, text: GREETING },
    notes: [E4, B4, E5].map((hz, turn) => ({
      ...{ at: turn * 0.06, hz, attack: 0.05, decay: 1.6, level: 0.16, tone: GLASS },
    })),
  },
};

mkdirSync(FOLDER, { recursive: true });
const wanted = process.argv.slice(2);
for (const [name, sound] of Object.entries(SOUNDS)) {
  if (wanted.length > 0 && !wanted.includes(name)) continue;
  const samples = new Float32Array(sound.length * RATE);
  for (const note of sound.notes) addNote(samples, note);
  if (sound.says) addSpeech(samples, sound.says);
  addRoom(samples, sound.echo);
  fadeOut(samples);
  const gain = 10 ** (((sound.loudness ?? LOUDNESS) - loudnessOf(samples)) / 20);
  for (let at = 0; at < samples.length; at++) samples[at] *= gain;
  const peak = samples.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0);
  if (peak > 0.9) throw new Error(`${name} would be clipped: ${peak}`);
  writeMp3(join(FOLDER, `${name}.mp3`), samples);
  console.log(`${name}: ${sound.length} s, peak ${(20 * Math.log10(peak)).toFixed(1)} dB`);
}

function addNote(samples, { at, hz, bend = 1, attack = 0.01, decay, level = 1, tone }) {
  for (const [ratio, share, decayShare] of tone) {
    let phase = 0;
    for (let index = Math.round(at * RATE); index < samples.length; index++) {
      const time = index / RATE - at;
      const rise = Math.min(1, time / attack);
      // Down to a thousandth in the time of the decay.
      const fall = Math.exp((-6.9 * time) / (decay * decayShare));
      samples[index] +=
        Math.sin(phase) * Math.sin((rise * Math.PI) / 2) ** 2 * fall * share * level;
      const bent = hz * bend ** Math.min(1, time / decay);
      phase += (2 * Math.PI * bent * ratio) / RATE;
    }
  }
}

function addSpeech(samples, { at, text }) {
  const voice = '(voice_msu_ru_nsh_clunits)';
  const wave = execFileSync('text2wave', ['-eval', voice], { input: text });
  // The voice hums a little, which would be heard to begin and to end.
  const soften = 'highpass=f=90,afade=d=0.1,areverse,afade=d=0.15,areverse';
  const decode = ['-i', 'pipe:0', '-af', soften, '-ar', `${RATE}`, '-f', 'f32le', 'pipe:1'];
  const bytes = execFileSync('ffmpeg', ['-v', 'error', ...decode], { input: wave });
  const spoken = new Float32Array(new Uint8Array(bytes).buffer);
  for (let index = 0; index < spoken.length; index++) {
    const place = Math.round(at * RATE) + index;
    if (place < samples.length) samples[place] += spoken[index];
  }
}

/** Four combs and two all-passes: the sound stands in a room and not in the loudspeaker. */
function addRoom(samples, level) {
  const wet = new Float32Array(samples.length);
  for (const seconds of [0.0297, 0.0371, 0.0411, 0.0437]) {
    const delay = Math.round(seconds * RATE);
    const comb = new Float32Array(samples.length);
    let damped = 0;
    for (let index = 0; index < samples.length; index++) {
      const before = index >= delay ? comb[index - delay] : 0;
      damped += 0.6 * (before - damped);
      comb[index] = samples[index] + 0.78 * damped;
      wet[index] += index >= delay ? before / 4 : 0;
    }
  }
  for (const seconds of [0.005, 0.0017]) {
    const delay = Math.round(seconds * RATE);
    const line = new Float32Array(samples.length);
    for (let index = 0; index < samples.length; index++) {
      const before = index >= delay ? line[index - delay] : 0;
      line[index] = wet[index] + 0.7 * before;
      wet[index] = before - 0.7 * line[index];
    }
  }
  for (let index = 0; index < samples.length; index++) samples[index] += wet[index] * level;
}

function fadeOut(samples) {
  const length = FADE_S * RATE;
  for (let left = 0; left < length; left++) samples[samples.length - 1 - left] *= left / length;
}

/** The loudest 400 ms, weighted as people hear (ITU-R BS.1770, at 48 kHz). */
function loudnessOf(samples) {
  const shelved = filter(samples, [1.53512486, -2.69169619, 1.19839281], [-1.69065929, 0.73248077]);
  const weighted = filter(shelved, [1, -2, 1], [-1.99004745, 0.99007225]);
  const window = Math.round(LOUDNESS_WINDOW_S * RATE);
  let sum = 0;
  let most = 0;
  for (let index = 0; index < weighted.length; index++) {
    sum += weighted[index] ** 2 - (index >= window ? weighted[index - window] ** 2 : 0);
    most = Math.max(most, sum / window);
  }
  return -0.691 + 10 * Math.log10(most);
}

function filter(samples, [b0, b1, b2], [a1, a2]) {
  const result = new Float64Array(samples.length);
  let [x1, x2, y1, y2] = [0, 0, 0, 0];
  for (let index = 0; index < samples.length; index++) {
    const x = samples[index];
    const y = b0 * x + b1 * x1 + b2 * x2 - a1 * y1 - a2 * y2;
    [x2, x1, y2, y1] = [x1, x, y1, y];
    result[index] = y;
  }
  return result;
}

function writeMp3(file, samples) {
  const source = ['-f', 'f32le', '-ar', `${RATE}`, '-ac', '1', '-i', 'pipe:0'];
  const target = ['-c:a', 'libmp3lame', '-b:a', '64k', '-map_metadata', '-1', '-y', file];
  execFileSync('ffmpeg', ['-v', 'error', ...source, ...target], {
    input: Buffer.from(samples.buffer),
  });
}
