/**
 * Runs inside the browser. Draws tile by tile, so that a slow renderer is never asked for too much at once.
 * @param {{ source: string, width: number, height: number, samples: number, ink?: number[], seed?: number, view?: number[],
 *   time?: number }}
 *   picture
 * @returns {string} a PNG as a data address
 */
export function draw({ source, width, height, samples, ink = [0, 1], seed = 0, view = [1, 0, 0], time = 0 }) {
  const size = 160;
  const tile = Object.assign(document.createElement("canvas"), { width: size, height: size });
  const gl = tile.getContext("webgl2", { preserveDrawingBuffer: true, antialias: false });
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const paper = canvas.getContext("2d");
  if (!gl || !paper) throw new Error("This browser draws no WebGL.");

  const program = gl.createProgram();
  const corner = "#version 300 es\nin vec2 at; void main() { gl_Position = vec4(at, 0, 1); }";
  for (const [type, text] of /** @type {const} */ ([
    [gl.VERTEX_SHADER, corner],
    [gl.FRAGMENT_SHADER, source],
  ])) {
    const shader = /** @type {WebGLShader} */ (gl.createShader(type));
    gl.shaderSource(shader, text);
    gl.compileShader(shader);
    if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) throw new Error(gl.getShaderInfoLog(shader) ?? "");
    gl.attachShader(program, shader);
  }
  gl.linkProgram(program);
  gl.useProgram(program);
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer());
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 3, -1, -1, 3]), gl.STATIC_DRAW);
  gl.enableVertexAttribArray(0);
  gl.vertexAttribPointer(0, 2, gl.FLOAT, false, 0, 0);
  gl.uniform2f(gl.getUniformLocation(program, "uRes"), width, height);
  gl.uniform1f(gl.getUniformLocation(program, "uAA"), samples);
  gl.uniform2fv(gl.getUniformLocation(program, "uInk"), ink);
  gl.uniform1f(gl.getUniformLocation(program, "uSeed"), seed);
  gl.uniform1f(gl.getUniformLocation(program, "uTime"), time);
  gl.uniform3fv(gl.getUniformLocation(program, "uView"), view);
  for (let y = 0; y < height; y += size)
    for (let x = 0; x < width; x += size) {
      gl.uniform2f(gl.getUniformLocation(program, "uOff"), x, height - y - size);
      gl.drawArrays(gl.TRIANGLES, 0, 3);
      paper.drawImage(tile, x, y);
    }
  return canvas.toDataURL("image/png");
}
