#version 300 es
precision highp float;
uniform vec2 uRes;
uniform vec2 uOff;
uniform float uAA;
uniform float uSeed; // another lie of the land, in the same style
uniform vec2 uInk;   // how far the inks are turned, and their strength; the lamp stays warm
uniform float uTime; // 0 to 1, for pictures that move, whose end is their beginning
out vec4 oCol;
float h1(float n) { return fract(sin((n + uSeed) * 127.1) * 43758.5453); }
float h2(vec2 p) {
  p += uSeed;
  vec3 a = fract(vec3(p.xyx) * .1031);
  a += dot(a, a.yzx + 33.33);
  return fract((a.x + a.y) * a.z);
}
vec2 h22(vec2 p) { return vec2(h2(p), h2(p + 57.31)); }
float vn(vec2 p) {
  vec2 i = floor(p), f = fract(p);
  f = f * f * f * (f * (f * 6. - 15.) + 10.);
  return mix(mix(h2(i), h2(i + vec2(1, 0)), f.x), mix(h2(i + vec2(0, 1)), h2(i + 1.), f.x), f.y);
}
const mat2 R = mat2(.8, .6, -.6, .8);
float fbm(vec2 p, int n) {
  float a = .5, s = 0., t = 0.;
  for (int i = 0; i < n; i++) {
    s += a * vn(p);
    t += a;
    a *= .5;
    p = R * p * 2.03 + 11.7;
  }
  return s / t;
}
float ridged(vec2 p, int n) {
  float a = .5, s = 0., t = 0.;
  for (int i = 0; i < n; i++) {
    float v = 1. - abs(2. * vn(p) - 1.);
    s += a * v * v;
    t += a;
    a *= .48;
    p = R * p * 2.07 + 5.1;
  }
  return s / t;
}
float sat(float x) { return clamp(x, 0., 1.); }
float ss(float a, float b, float x) { return smoothstep(a, b, x); }
float box(vec2 p, vec2 b) {
  vec2 d = abs(p) - b;
  return length(max(d, 0.)) + min(max(d.x, d.y), 0.);
}
float seg(vec2 p, vec2 a, vec2 b) {
  vec2 q = p - a, d = b - a;
  return length(q - d * sat(dot(q, d) / dot(d, d)));
}
float cover(float d, float w) { return 1. - ss(-w, w, d); }
// a colour with another hue and the same brightness
vec3 turned(vec3 k) {
  float g = dot(k, vec3(.299, .587, .114)), c = cos(uInk.x), s = sin(uInk.x);
  vec2 i = vec2(dot(k, vec3(.596, -.274, -.322)), dot(k, vec3(.211, -.523, .312))) * mat2(c, s, -s, c) * uInk.y;
  return uInk == vec2(0, 1) ? k : g + vec3(.956, -.272, -1.106) * i.x + vec3(.621, -.647, 1.703) * i.y;
}
// four inks from dark to light; l is lightness 0..1
vec3 inks(float l, vec3 a, vec3 b, vec3 c, vec3 d) {
  l = sat(l);
  return turned(l < .33   ? mix(a, b, ss(0., 1., l / .33))
                : l < .66 ? mix(b, c, (l - .33) / .33)
                          : mix(c, d, (l - .66) / .34));
}
float stars(vec2 p, float dens, float size) {
  float s = 0.;
  for (int k = 0; k < 3; k++) {
    vec2 g = p * dens * (1. + float(k) * .7), i = floor(g), f = fract(g) - .5;
    vec2 r = h22(i + float(k) * 31.);
    float b = pow(h2(i + 7.7), 9.);
    s += b * exp(-dot(f - (r - .5) * .7, f - (r - .5) * .7) / (size * size));
  }
  return s;
}
