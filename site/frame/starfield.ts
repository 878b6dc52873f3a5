/** What draws the stars behind the site, and stands still until it is told to move. */
export interface Starfield {
  setActive(isActive: boolean): void;
  dispose(): void;
}

interface Star {
  x: number;
  y: number;
  /** The depth, from 0.7 to 4.2. */
  z: number;
  size: number;
  phase: number;
  isWarm: boolean;
}

interface Pen {
  kind: "webgl" | "canvas2d";
  draw(seconds: number, view: View): void;
  dispose(): void;
}

interface View {
  /** In CSS pixels. */
  width: number;
  height: number;
  /** Pixels of the canvas for one of CSS. */
  ratio: number;
}

const MOST_PIXELS = 2_300_000;
/** The sky never jumps when frames were missing. */
const LONGEST_STEP_S = 0.15;
const TURN_PER_SECOND = 0.004;

/** `onRestored` is called when the system has taken the canvas's drawing away and given it back: then a new one is needed. */
export function createStarfield(canvas: HTMLCanvasElement, onRestored: () => void): Starfield {
  const isNarrow = matchMedia("(max-width: 768px)").matches;
  const stars = makeStars(isNarrow ? 650 : 1500);
  const highestRatio = isNarrow ? 1 : 1.5;
  const frameMs = 1000 / (isNarrow ? 24 : 30);
  const pen = choosePen(canvas, stars, isNarrow ? 100 : 180);
  const view: View = { width: 0, height: 0, ratio: 1 };
  const listening = new AbortController();
  let seconds = 0;
  let frame = 0;
  let seen: number | undefined;
  let drawn = Number.NEGATIVE_INFINITY;

  canvas.dataset.renderer = pen?.kind ?? "static";
  measure();
  setActive(false);
  addEventListener("resize", measure, { signal: listening.signal });
  canvas.addEventListener(
    "webglcontextlost",
    event => {
      event.preventDefault(); // else it never comes back
      setActive(false);
    },
    { signal: listening.signal },
  );
  canvas.addEventListener("webglcontextrestored", onRestored, { signal: listening.signal });

  function measure(): void {
    view.width = innerWidth;
    view.height = innerHeight;
    view.ratio = Math.min(devicePixelRatio || 1, highestRatio, Math.sqrt(MOST_PIXELS / (innerWidth * innerHeight)));
    canvas.width = Math.round(view.width * view.ratio);
    canvas.height = Math.round(view.height * view.ratio);
    pen?.draw(seconds, view);
  }

  function setActive(isActive: boolean): void {
    const moves = isActive && !!pen;
    canvas.dataset.active = String(moves);
    cancelAnimationFrame(frame);
    seen = undefined;
    if (moves) frame = requestAnimationFrame(step);
  }

  function step(now: number): void {
    if (seen !== undefined) seconds += Math.min((now - seen) / 1000, LONGEST_STEP_S);
    seen = now;
    if (now - drawn >= frameMs) {
      pen?.draw(seconds, view);
      drawn = now;
    }
    frame = requestAnimationFrame(step);
  }

  return {
    setActive,
    dispose() {
      setActive(false);
      listening.abort();
      pen?.dispose();
    },
  };
}

/** The same ones in every window. */
function makeStars(count: number): Star[] {
  let state = 20261028;
  const next = () => {
    state = (state * 1664525 + 1013904223) % 2 ** 32;
    return state / 2 ** 32;
  };
  return Array.from({ length: count }, () => ({
    x: (next() - 0.5) * 12,
    y: (next() - 0.5) * 9,
    z: next() * 3.5 + 0.7,
    size: 0.65 + next() * 1.45,
    phase: next() * 6.283,
    isWarm: next() > 0.8,
  }));
}

/** Nothing where the browser can't draw: the sky itself is a picture. */
function choosePen(canvas: HTMLCanvasElement, stars: Star[], fewStars: number): Pen | undefined {
  const gl = canvas.getContext("webgl", {
    alpha: true,
    antialias: false,
    depth: false,
    stencil: false,
    powerPreference: "low-power",
  });
  if (gl) {
    try {
      return pointPen(gl, stars);
    } catch (error) {
      console.warn(error);
      return undefined;
    }
  }
  const paper = canvas.getContext("2d", { alpha: true });
  return paper ? discPen(paper, stars.slice(0, fewStars)) : undefined;
}

const CORNERS = `
attribute vec3 place;
attribute vec3 colour;
attribute float size;
attribute float phase;
uniform float seconds;
uniform float aspect;
uniform float ratio;
varying vec4 light;
void main() {
  float turn = ${TURN_PER_SECOND} * seconds;
  vec2 at = vec2(place.x * cos(turn) + place.y * sin(turn), place.y * cos(turn) - place.x * sin(turn));
  gl_Position = vec4(at.x / (place.z * aspect), at.y / place.z, 0, 1);
  gl_PointSize = clamp(size * ratio * 2.3 / place.z, .8, 4.5 * ratio);
  light = vec4(colour, .48 + .15 * sin(seconds * (.35 + .025 * phase) + phase));
}`;

const POINTS = `
precision mediump float;
varying vec4 light;
void main() {
  float away = distance(gl_PointCoord, vec2(.5));
  float glow = exp(-45. * away * away) + .16 * exp(-8. * away * away);
  gl_FragColor = vec4(light.rgb, glow * light.a);
}`;

/** Numbers that the buffer holds for each star: place, colour, size and phase. */
const PER_STAR = 8;

function pointPen(gl: WebGLRenderingContext, stars: Star[]): Pen {
  const program = gl.createProgram();
  const shaders = [compile(gl, program, gl.VERTEX_SHADER, CORNERS), compile(gl, program, gl.FRAGMENT_SHADER, POINTS)];
  gl.linkProgram(program);
  if (!gl.getProgramParameter(program, gl.LINK_STATUS)) throw new Error("Star program unavailable");
  // biome-ignore lint/correctness/useHookAtTopLevel: no hook
  gl.useProgram(program);

  const buffer = gl.createBuffer();
  gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
  const data = stars.flatMap(({ x, y, z, size, phase, isWarm }) => [
    ...[x, y, z],
    ...(isWarm ? [1, 0.83, 0.64] : [0.7, 0.84, 1]),
    ...[size, phase],
  ]);
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array(data), gl.STATIC_DRAW);
  for (const [name, count, offset] of [
    ["place", 3, 0],
    ["colour", 3, 3],
    ["size", 1, 6],
    ["phase", 1, 7],
  ] as const) {
    const place = gl.getAttribLocation(program, name);
    gl.enableVertexAttribArray(place);
    gl.vertexAttribPointer(place, count, gl.FLOAT, false, PER_STAR * 4, offset * 4);
  }
  gl.enable(gl.BLEND);
  gl.blendFunc(gl.SRC_ALPHA, gl.ONE);
  gl.clearColor(0, 0, 0, 0);
  const [time, aspect, scale] = ["seconds", "aspect", "ratio"].map(name => gl.getUniformLocation(program, name));

  return {
    kind: "webgl",
    draw(seconds, { width, height, ratio }) {
      gl.viewport(0, 0, gl.drawingBufferWidth, gl.drawingBufferHeight);
      gl.clear(gl.COLOR_BUFFER_BIT);
      gl.uniform1f(time ?? null, seconds);
      gl.uniform1f(aspect ?? null, width / height);
      gl.uniform1f(scale ?? null, ratio);
      gl.drawArrays(gl.POINTS, 0, stars.length);
    },
    dispose() {
      gl.deleteBuffer(buffer);
      gl.deleteProgram(program);
      for (const shader of shaders) gl.deleteShader(shader);
    },
  };
}

function compile(gl: WebGLRenderingContext, program: WebGLProgram, type: number, source: string): WebGLShader {
  const shader = gl.createShader(type);
  if (!shader) throw new Error("Star shader unavailable");
  gl.shaderSource(shader, source);
  gl.compileShader(shader);
  if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) throw new Error("Star shader unavailable");
  gl.attachShader(program, shader);
  return shader;
}

function discPen(paper: CanvasRenderingContext2D, stars: Star[]): Pen {
  return {
    kind: "canvas2d",
    draw(seconds, { width, height, ratio }) {
      paper.setTransform(ratio, 0, 0, ratio, 0, 0);
      paper.clearRect(0, 0, width, height);
      const cos = Math.cos(TURN_PER_SECOND * seconds);
      const sin = Math.sin(TURN_PER_SECOND * seconds);
      for (const { x, y, z, size, phase, isWarm } of stars) {
        const across = width / 2 + (((x * cos - y * sin) / z) * height) / 2;
        const down = height / 2 + (((x * sin + y * cos) / z) * height) / 2;
        if (across < 0 || across > width || down < 0 || down > height) continue;
        paper.globalAlpha = 0.35 + 0.12 * Math.sin(0.4 * seconds + phase);
        paper.fillStyle = isWarm ? "#f9e0bd" : "#d8e9ff";
        paper.beginPath();
        paper.arc(across, down, Math.max(size / z, 0.45), 0, 2 * Math.PI);
        paper.fill();
      }
    },
    dispose() {},
  };
}
