/*
 * Draws a disk of glowing points with WebGL, where the graphics card works out each point's place,
 * size and colour from four random numbers and the time. Creation does the costly part once: it
 * links the program, uploads the seeds and sets the fixed camera values. A frame then passes only
 * the time, the shape of the canvas and the colours. The returned object holds on to one program
 * and one buffer, so after a lost context it can ask for the context back but not draw again; a
 * new renderer has to be created.
 */
import { seededRandom } from '../seeded-random';
import type { Rgb, ScenePalette } from './palette';

/**
 * About 4.09, from half an opening angle of 0.24 radians. At the centre's distance of 2.35 the
 * zoom is about 1.74, so a rim point at radius 1.05 reaches 1.83 sideways, or 0.91 of the half
 * width on a canvas twice as wide as high.
 */
const FOCAL_LENGTH = 1 / Math.tan(0.24);
/**
 * Must stay well above the disk's outer radius of 1.05. As it is, the nearest point is about 1.48
 * away, and the shader hides what comes closer than 0.35.
 */
const CAMERA_DISTANCE = 2.35;
/**
 * In radians; at 0 the disk would be seen exactly from its edge.
 */
const DISK_TILT = 0.62;
/**
 * Tied to the vec4 in the vertex program: radius, angle, thickness, and one seed for both size and
 * brightness.
 */
const SEEDS_PER_POINT = 4;

/** Places, turns and colours every point by its four seeds alone. */
const VERTEX_PROGRAM = `
attribute vec4 seeds;
uniform float time, focalLength, cameraDistance, tilt, aspect;
uniform vec3 accent, secondary, paper, silver;
varying vec4 shade;

void main() {
  float radius = mix(0.28, 1.05, seeds.x);
  float angle = seeds.y * 6.2831853 + time * 0.11 / pow(max(radius, 0.18), 1.35);
  vec3 place = radius * vec3(cos(angle), (seeds.z - 0.5) * 0.055, sin(angle));
  float height = place.y * cos(tilt) - place.z * sin(tilt);
  float distance = cameraDistance + place.y * sin(tilt) + place.z * cos(tilt);
  if (distance < 0.35) {
    gl_Position = vec4(2.0, 2.0, 2.0, 1.0);
    gl_PointSize = 0.0;
    shade = vec4(0.0);
    return;
  }
  float zoom = focalLength / distance;
  gl_Position = vec4(place.x * zoom / aspect, height * zoom, 0.0, 1.0);
  gl_PointSize = clamp(mix(1.2, 3.6, seeds.w) * zoom, 1.0, 7.0);

  float ring = smoothstep(0.28, 0.34, radius) * (1.0 - smoothstep(0.36, 0.46, radius));
  float inner = smoothstep(0.26, 0.38, radius);
  float outer = 1.0 - smoothstep(0.82, 1.05, radius);
  vec3 glow = mix(accent, secondary, smoothstep(0.44, 1.05, radius) * 0.65);
  vec3 color = mix(mix(silver, paper, seeds.w), glow,
    ring * 0.95 + smoothstep(0.3, 0.55, radius) * 0.25);
  float nearness = pow(clamp(cameraDistance / distance, 0.0, 1.0), 2.2);
  float alpha = inner * outer * mix(0.28, 1.0, seeds.w) * mix(0.25, 1.0, nearness);
  shade = vec4(color, alpha * (0.55 + ring * 1.4));
}`;

/** A soft round dot in place of a square one. */
const FRAGMENT_PROGRAM = `
precision mediump float;
varying vec4 shade;

void main() {
  float alpha = shade.a * (1.0 - smoothstep(0.45, 1.0, 2.0 * length(gl_PointCoord - 0.5)));
  if (alpha < 0.01) discard;
  gl_FragColor = vec4(shade.rgb * alpha, alpha);
}`;

export interface OrbitDiskRenderer {
  /** The size in the canvas's own pixels. */
  render(timeS: number, width: number, height: number, palette: ScenePalette): void;
  /** Asks for the context back after it was lost. */
  restore(): void;
  dispose(): void;
}

/** Thousands of points that turn around a centre. null where the graphics card can't draw them. */
export function createOrbitDiskRenderer(
  canvas: HTMLCanvasElement,
  count: number,
): OrbitDiskRenderer | null {
  // A canvas hands out the same context on each call, so the options count only the first time.
  // Premultiplied alpha fits the fragment program, which multiplies the colour by alpha itself.
  const gl = canvas.getContext('webgl', {
    alpha: true,
    antialias: false,
    premultipliedAlpha: true,
    depth: false,
  });
  // A canvas whose context is lost still hands it out, so null alone isn't enough of a check.
  if (!gl || gl.isContextLost()) return null;
  // A lost context doesn't name its extensions any more.
  const life = gl.getExtension('WEBGL_lose_context');
  const program = linkProgram(gl);
  const buffer = gl.createBuffer();
  if (!program || !buffer) return null;

  // biome-ignore lint/correctness/useHookAtTopLevel: no hook, whatever its name
  gl.useProgram(program);
  // The buffer has to be bound before vertexAttribPointer, which ties the attribute to whatever
  // buffer is bound at that moment.
  gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
  gl.bufferData(gl.ARRAY_BUFFER, diskSeeds(count), gl.STATIC_DRAW);
  const seeds = gl.getAttribLocation(program, 'seeds');
  gl.enableVertexAttribArray(seeds);
  gl.vertexAttribPointer(seeds, SEEDS_PER_POINT, gl.FLOAT, false, 0, 0);
  gl.disable(gl.DEPTH_TEST);
  // Points that lie over each other add up their light.
  gl.enable(gl.BLEND);
  // Both factors are one because the colour already carries its alpha. Sums above full brightness
  // are cut off, and the order of the points doesn't matter.
  gl.blendFunc(gl.ONE, gl.ONE);
  gl.clearColor(0, 0, 0, 0);

  const uniform = (name: string) => gl.getUniformLocation(program, name);
  const [time, aspect] = [uniform('time'), uniform('aspect')];
  const colors = [
    [uniform('accent'), 'accent'],
    [uniform('secondary'), 'secondary'],
    [uniform('paper'), 'diskPaper'],
    [uniform('silver'), 'silver'],
  ] as const;
  // These stay with the program, so once is enough, but useProgram must have run before.
  gl.uniform1f(uniform('focalLength'), FOCAL_LENGTH);
  gl.uniform1f(uniform('cameraDistance'), CAMERA_DISTANCE);
  gl.uniform1f(uniform('tilt'), DISK_TILT);

  return {
    render(timeS, width, height, palette) {
      if (gl.isContextLost()) return;
      gl.viewport(0, 0, width, height);
      gl.clear(gl.COLOR_BUFFER_BIT);
      gl.uniform1f(time, timeS);
      // A canvas of 300 by 150 gives 2. The lower bound of 1 avoids a division by zero while the
      // canvas has no height.
      gl.uniform1f(aspect, width / Math.max(1, height));
      for (const [place, name] of colors) gl.uniform3fv(place, toUnits(palette[name]));
      gl.drawArrays(gl.POINTS, 0, count);
    },
    restore: () => life?.restoreContext(),
    dispose() {
      if (gl.isContextLost()) return;
      gl.deleteBuffer(buffer);
      gl.deleteProgram(program);
      // The browser has few contexts, and would free this one only with the canvas.
      life?.loseContext();
    },
  };
}

function linkProgram(gl: WebGLRenderingContext): WebGLProgram | null {
  const vertex = compileShader(gl, gl.VERTEX_SHADER, VERTEX_PROGRAM);
  const fragment = compileShader(gl, gl.FRAGMENT_SHADER, FRAGMENT_PROGRAM);
  const program = gl.createProgram();
  // If a shader is missing, the program stays unlinked, the link status below is false, and the
  // caller gets null. Deleting a null shader does nothing, so the failing path needs no checks of
  // its own.
  if (program && vertex && fragment) {
    gl.attachShader(program, vertex);
    gl.attachShader(program, fragment);
    gl.linkProgram(program);
  }
  // Only marked: the program keeps what it needs.
  gl.deleteShader(vertex);
  gl.deleteShader(fragment);
  if (program && gl.getProgramParameter(program, gl.LINK_STATUS)) return program;
  gl.deleteProgram(program);
  return null;
}

function compileShader(gl: WebGLRenderingContext, type: number, source: string) {
  const shader = gl.createShader(type);
  if (!shader) return null;
  gl.shaderSource(shader, source);
  gl.compileShader(shader);
  if (gl.getShaderParameter(shader, gl.COMPILE_STATUS)) return shader;
  gl.deleteShader(shader);
  return null;
}

/** The same disk on every run. */
function diskSeeds(count: number): Float32Array {
  // The numbers are drawn point by point, so a disk of 9,000 points is the first half of the one
  // with 18,000.
  const random = seededRandom(20898);
  const seeds = new Float32Array(count * SEEDS_PER_POINT);
  for (let at = 0; at < seeds.length; at++) {
    // The first of every four seeds sets the radius, and the exponent pushes it outwards, where a
    // ring has more room to fill: 0.25 becomes about 0.47, which the shader turns into a radius of
    // 0.64 instead of 0.47.
    seeds[at] = at % SEEDS_PER_POINT === 0 ? random() ** 0.55 : random();
  }
  return seeds;
}

/**
 * Shaders count colours from 0 to 1.
 */
function toUnits(color: Rgb): number[] {
  return color.map((part) => part / 255);
}
