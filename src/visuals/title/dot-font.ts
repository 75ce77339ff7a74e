const ROWS = 5;
const COLUMNS = 5;
const MIN_CELL = 7;
const MAX_CELL = 14;

/** Five rows of cells per letter; a filled cell is a dot. */
const DOT_FONT = new Map(
  Object.entries({
    O: ' ### |#   #|#   #|#   #| ### ',
    R: '#### |#   #|#### |#  # |#   #',
    V: '#   #|#   #|#   #| # # |  #  ',
    A: ' ### |#   #|#####|#   #|#   #',
    N: '#   #|##  #|# # #|#  ##|#   #',
    T: '#####|  #  |  #  |  #  |  #  ',
    I: '#####|  #  |  #  |  #  |#####',
    ' ': '   |   |   |   |   ',
  }).map(([letter, rows]) => [letter, findDots(rows)]),
);

export interface Dot {
  x: number;
  y: number;
}

/** Where the dots of a text stand in a box; a letter that the font lacks is drawn as I. */
export function layoutDotTitle(text: string, width: number, height: number): Dot[] {
  const letters = [...text.toUpperCase()];
  const widest = Math.floor(width / (letters.length * 6.2));
  const cell = Math.min(MAX_CELL, Math.max(MIN_CELL, widest));
  const gap = 1.15 * cell;
  const total = letters.length * COLUMNS * cell + (letters.length - 1) * gap;
  const left = (width - total) / 2;
  const top = (height - ROWS * cell) / 2;
  return letters.flatMap((letter, place) => {
    const letterLeft = left + place * (COLUMNS * cell + gap);
    const dots = DOT_FONT.get(letter) ?? DOT_FONT.get('I') ?? [];
    return dots.map(({ row, column }) => ({
      x: letterLeft + (column + 0.5) * cell,
      y: top + (row + 0.5) * cell,
    }));
  });
}

function findDots(rows: string) {
  return rows
    .split('|')
    .flatMap((cells, row) =>
      [...cells].flatMap((cell, column) => (cell === '#' ? [{ row, column }] : [])),
    );
}
