// Checks that each folder under src/ imports only the ones above it, types included, and that no two
// folders inside `ui` import each other.
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';

const [SOURCES, ARCHITECTURE] = ['../src', '../docs/architecture.md'].map((path) =>
  fileURLToPath(new URL(path, import.meta.url)),
);
/** Processes of their own, which share only `common` with the client; whole-app tests run both. */
const PROCESSES = ['host', 'worker'];
/** From the top down, as the page about the architecture lists them. */
const LAYERS = Array.from(
  readFileSync(ARCHITECTURE, 'utf8').matchAll(/^\| `(\w+)` /gm),
  ([, name]) => name,
).filter((name) => !PROCESSES.includes(name));
const IMPORT = /\b(?:from|import)\s*\(?\s*'(\.[^']+)'/g;

const layerOf = (file) => relative(SOURCES, file).split(sep)[0];

function mayImport(layer, other) {
  if (other === layer || other === 'common' || layer === 'app') return true;
  return !PROCESSES.includes(layer) && LAYERS.indexOf(other) >= 0 && rank(other) < rank(layer);
}

function rank(layer) {
  const place = LAYERS.indexOf(layer);
  if (place < 0) throw new Error(`src/${layer} has no place among the layers`);
  return place;
}

/** The last file that makes one folder inside `ui` need another, by both names. */
const needs = new Map();

for (const name of readdirSync(SOURCES, { recursive: true })) {
  if (!/\.tsx?$/.test(name)) continue;
  const file = join(SOURCES, name);
  for (const [, path] of readFileSync(file, 'utf8').matchAll(IMPORT)) {
    const target = join(dirname(file), path);
    if (target.startsWith(SOURCES + sep) && !mayImport(layerOf(file), layerOf(target))) {
      console.log(`src/${name} may not import ${path}: see "Layers" in docs/architecture.md`);
      process.exitCode = 1;
    }
    checkInsideUi(file, target);
  }
}

/** Tests may draw a whole screen, and so know more folders than the code beside them. */
function checkInsideUi(file, target) {
  if (/\.(?:test|fixture|figure)\./.test(file)) return;
  const [from, to] = [file, target].map(
    (path) => relative(join(SOURCES, 'ui'), path).split(sep)[0],
  );
  if (from === to || from === '..' || to === '..') return;
  needs.set(`${from} ${to}`, relative(SOURCES, file));
  const other = needs.get(`${to} ${from}`);
  if (!other) return;
  console.log(
    `${relative(SOURCES, file)} imports ui/${to}, and ${other} ui/${from}: see "Layers" in docs/architecture.md`,
  );
  process.exitCode = 1;
}
