// a proofreader's desk at night; beyond the window the last train leaves
vec2 pic(vec2 p, vec2 px) {
  float w = 1.3 / uRes.y, lamp = 0.;
  float l = .115 + .03 * (fbm(p * vec2(2., 7.), 4) - .5);
  // the window: dusk, hills, a viaduct with a dark train
  float cl = fbm(p * vec2(.9, 3.) + vec2(7., 2.), 6);
  float o = mix(.74, .28, ss(.0, 1.0, p.y + .26 * (cl - .5)));
  for (int i = 0; i < 3; i++) {
    float k = float(i), h = .20 - .07 * k + .26 * (fbm(vec2(p.x * (1.2 + .4 * k) + k * 4., 2.), 6) - .5);
    o = mix(o, mix(.54 - .09 * k, .72, exp(-max(p.y + .02, 0.) * 9.)), cover(p.y - h, w * 1.6));
  }
  vec2 v = vec2(mod(p.x, .16) - .08, p.y - .045);
  float via = max(v.y - .018, -max(v.y + .012, length(vec2(v.x, max(v.y + .075, 0.) * .95)) - .062));
  o = mix(o, .23, cover(via, w));
  float car = max(abs(fract((p.x - .02) / .150) - .5) * .150 - .070, abs(p.y - .083) - .018);
  car = max(car, abs(p.x + .10) - .45);
  o = mix(o, .17, cover(car, w));
  o = mix(o, .52, cover(max(abs(p.y - .087) - .0055, abs(fract(p.x / .0215) - .5) * .0215 - .0065), w) * step(car, -.004));
  o += .20 * exp(-pow((p.y - .125 - .10 * max(p.x - .34, 0.)) / .028, 2.)) * ss(.38, -.6, p.x) * fbm(p * vec2(5., 12.), 4) * step(.098, p.y);
  vec2 f = p - vec2(-.04, .34);
  float hole = max(abs(f.x) - .70, abs(f.y) - .50);
  float bars = min(abs(abs(f.x) - .235) - .010, abs(f.y - .12) - .009);
  l = mix(l, o, cover(hole, w) * (1. - cover(bars, w)));
  l += .08 * ss(.034, .026, abs(hole - .038)) * step(0., hole);
  // the desk
  float desk = p.y + .30;
  l = mix(l, .16 + .05 * (fbm(vec2(p.x * 2. + 3., p.y * 40.), 4) - .5) + .12 * ss(-.010, .0, desk), cover(desk, w));
  l = mix(l, .055, ss(-.63, -.64, p.y));
  // manuscripts, one sheet lies in the light
  float d = 1.;
  for (int i = 0; i < 16; i++) {
    float k = float(i);
    d = min(d, box(p - vec2(-.52 + .016 * (h1(k) - .5), -.285 + .0150 * k), vec2(.150 - .012 * h1(k + 3.), .0060)));
  }
  l = mix(l, .40 - .13 * ss(-.2, -.65, p.x), cover(d, w));
  vec2 s = (p - vec2(.02, -.455)) / vec2(1., .50);
  s.x -= s.y * .22;
  float sheet = max(abs(s.x) - .270, abs(s.y) - .225);
  float rows = step(.42, fract(s.y * 24.)) * step(abs(s.x), .225) * step(abs(s.y), .175) * step(.16, vn(vec2(s.x * 46., floor(s.y * 24.) * 7.)));
  l = mix(l, .70 - .17 * rows, cover(sheet, w));
  // the pen
  vec2 q = p - vec2(.24, -.455);
  float pen = seg(q, vec2(-.10, -.02), vec2(.085, .055)) - .0062;
  l = mix(l, .10, cover(pen, w));
  // the lamp
  vec2 a = p - vec2(.50, -.295);
  float b = max(abs(a.x) - .075, abs(a.y - .010) - .012);
  b = min(b, seg(a, vec2(0, .01), vec2(.060, .235)) - .0062);
  b = min(b, seg(a, vec2(.060, .235), vec2(-.105, .365)) - .0055);
  vec2 h = mat2(.88, .47, -.47, .88) * (a - vec2(-.135, .340));
  float hood = max(abs(h.x) - .030 - .75 * max(.035 - h.y, 0.), abs(h.y) - .046);
  b = min(b, hood);
  l = mix(l, .062, cover(b, w));
  vec2 u = h - vec2(0, -.050);
  lamp = 1.1 * exp(-pow(length(u * vec2(.50, 1.3)) / .0190, 4.)) + .10 * exp(-length(u) * 6.) * (1. - cover(hood, w));
  vec2 g = (p - vec2(.10, -.44)) * vec2(1., 1.9);
  lamp += .46 * exp(-dot(g, g) * 7.) * cover(desk, w) * (1. - .8 * cover(pen, w)) * (.45 + .75 * l) * step(-.635, p.y);
  lamp += .10 * cover(d, w) * exp(-abs(p.x + .37) * 6.);
  return vec2(l, lamp);
}
vec3 grade(vec2 c) {
  vec3 k = inks(c.x, vec3(.046, .044, .058), vec3(.190, .180, .220), vec3(.520, .490, .520), vec3(.95, .90, .84));
  return k + c.y * vec3(1.05, .68, .28);
}
