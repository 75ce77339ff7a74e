// Stands in for the shell that captures a program's sound. TONE says what it does:
//
// - a number of hertz: plays that tone, in pieces that end within a sample
// - "end CODE WORDS": ends with the code, and the words on its error output
// - "flood": sends as much as is taken
// - "stall": sends a little, and then nothing more
const [wish = '', code, ...words] = (process.env.TONE ?? '').split(' ');

const RATE = 48_000;
const FRAME_BYTES = 4;
const PIECE_BYTES = 1923;

if (wish === 'end') {
  process.stderr.write(words.join(' '));
  process.exitCode = Number(code);
} else if (wish === 'stall') {
  process.stdout.write(makeTone(440, 0, RATE / 100));
  setInterval(() => {}, 1_000);
} else if (wish === 'flood') {
  const piece = Buffer.alloc(1 << 16);
  const flood = () => process.stdout.write(piece, flood);
  flood();
} else {
  play(Number(wish));
}

/** As fast as it is heard. */
function play(hertz) {
  const startedAt = performance.now();
  let frames = 0;
  let rest = Buffer.alloc(0);
  setInterval(() => {
    const due = Math.floor(((performance.now() - startedAt) / 1000) * RATE);
    rest = Buffer.concat([rest, makeTone(hertz, frames, due - frames)]);
    frames = due;
    for (; rest.length >= PIECE_BYTES; rest = rest.subarray(PIECE_BYTES)) {
      process.stdout.write(rest.subarray(0, PIECE_BYTES));
    }
  }, 10);
}

function makeTone(hertz, first, count) {
  const bytes = Buffer.alloc(count * FRAME_BYTES);
  for (let frame = 0; frame < count; frame++) {
    const wave = Math.sin(((first + frame) / RATE) * hertz * 2 * Math.PI);
    // The right side is half as loud, so that a lost byte shows.
    bytes.writeInt16LE(Math.round(wave * 10_000), frame * FRAME_BYTES);
    bytes.writeInt16LE(Math.round(wave * 5_000), frame * FRAME_BYTES + 2);
  }
  return bytes;
}
