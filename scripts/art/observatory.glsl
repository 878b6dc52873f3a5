const vec2 HOUSE = vec2(.36, .085);
// one range: many broken summits under one skyline
float range(float x, float k, float n, float lo, float hi) {
  float h = lo;
  for (int j = 0; j < 15; j++) {
    float J = float(j), c = (J - 7.) * n + n * .9 * (h1(J * 2.7 + k * 5.1) - .5), a = h1(J * 1.3 + k * 8.7);
    float H = mix(lo, hi, pow(a, 1.35)), W = n * (.55 + 1.05 * h1(J * 4.1 + k));
    float t = (x - c) / W;
    t *= t > 0. ? 1.25 : .85;
    h = max(h, lo + (H - lo) * pow(sat(1. - abs(t)), .72 + .5 * h1(J + k * 3.)));
  }
  return h;
}
float peak(float x, float c, float w, float h) {
  float t = abs(x - c) / w;
  return h * exp(-pow(t, 1.5) * 1.5);
}
float ridge(vec2 p, int i) {
  float k = float(i), x = p.x + .075 * (fbm(p * vec2(4., 2.6) + k * 9., 5) - .5);
  float h = -9.;
  if (i == 0) h = range(x, 3., .24, .16, .60);
  if (i == 1) h = range(x, 5., .26, -.04, .56) - .30 * exp(-pow((x + .33) / .20, 2.));
  if (i == 2) h = range(x, 8., .30, -.24, .34) - .10 * exp(-pow((x - .30) / .26, 2.));
  if (i == 3) {
    h = -.36 + peak(x, .38, .40, .46) + peak(x, .62, .22, .10) + peak(x, -1.32, .34, .60) +
        peak(x, -.95, .2, .16);
  }
  if (i == 4) h = -.70 + peak(x, -.62, .46, .40) + peak(x, -.25, .2, .12) + peak(x, 1.35, .42, .56);
  if (i == 5) h = -1.04 + peak(x, -1.25, .60, .58) + peak(x, .95, .75, .24);
  float top = i == 3 ? ss(.27, .17, abs(p.x - HOUSE.x + .045)) : 0.;
  h += (1. - top) * (ridged(vec2(x * (4.5 + k * 1.4), k * 3.1 + p.y * 1.5), 6) - .45) * (.125 - .012 * k);
  return mix(h, HOUSE.y - .006, top);
}
// pines standing on a ridge line
float pines(vec2 p, int i, float n, float hh) {
  float k = float(i), best = 9.;
  for (int j = 0; j < 6; j++) {
    float o = float(j / 3) * .5;
    float c = floor(p.x * n + o) + float(j % 3) - 1.;
    float r = h1(c + k * 13. + o * 7.);
    if (r < .34 + .35 * ss(.45, .6, vn(vec2(c / n * 3.1, k * 4.)))) continue;
    float X = (c + .5 - o) / n + (.3 * (r - .5)) / n;
    float g = ridge(vec2(X, ridge(vec2(X, ridge(vec2(X, -.3), i)), i)), i) - .012;
    float H = hh * (.55 + .75 * h1(c * 3.1 + k));
    float y = (p.y - g) / H, a = abs(p.x - X) / H;
    if (y < -.1 || y > 1.05) continue;
    float lay = fract(y * 5.5 + .15 * vn(vec2(c, y * 9.)));
    float wdt = (1. - y) * .235 * (.55 + .62 * (1. - lay)) + .008;
    wdt *= .8 + .5 * vn(vec2(p.x * 220., p.y * 160.));
    best = min(best, (a - wdt) * H);
    best = min(best, max(a - .014, -y) * H);
  }
  return best;
}
float tier(vec2 p, float w, float hw, float wall) { // roof with lifted eaves on a wall
  float x = abs(p.x);
  float up = .28 * w * pow(x / w, 5.);
  float roof = max(p.y - up - hw * pow(sat(1. - x / w), 1.45) - .006, -(p.y - up * 1.0));
  roof = max(roof, x - w);
  return min(roof, max(x - w * .66, max(-(p.y + wall), p.y)));
}
vec3 house(vec2 p) {
  float d = tier(p - vec2(0, .054), .118, .040, .056);
  d = min(d, tier(p - vec2(0, .122), .090, .036, .040));
  d = min(d, tier(p - vec2(0, .184), .062, .050, .038));
  d = min(d, seg(p, vec2(0, .23), vec2(0, .252)) - .0022);
  d = min(d, box(p - vec2(0, -.004), vec2(.13, .006)));
  d = min(d, tier(p - vec2(-.175, .030), .052, .026, .034));
  float win = 0.;
  vec2 q = p - vec2(0, .103);
  float c = abs(fract(q.x / .0155) - .5);
  win = cover(box(q, vec2(.047, .0098)), .0008) * ss(.5, .40, c);
  vec2 g = p - vec2(0., .022);
  win = max(win, .8 * cover(box(g, vec2(.0125, .021)), .001));
  return vec3(d, win, 0.);
}
vec2 pic(vec2 p, vec2 px) {
  float w = 1.3 / uRes.y;
  float cl = fbm(p * vec2(.9, 2.6) + vec2(2., 1.), 6);
  float l = mix(.80, .30, ss(.05, 1.15, p.y + .40 * (cl - .5)));
  vec2 s = p - vec2(-.36, .50);
  float r = length(s);
  float veil = ss(.30, .75, fbm(p * vec2(1.6, 6.) + 4., 5));
  l = mix(l, .97,
          cover(r - .118, .003) * (.95 - .85 * veil * ss(.10, -.10, s.y)) * (.86 + .14 * fbm(s * 9., 4)));
  l += .16 * exp(-r * 3.0);
  float lamp = 0.;
  for (int i = 0; i < 6; i++) {
    float k = float(i);
    float h = ridge(p, i);
    float d = p.y - h;
    if (i >= 3)
      d = min(d, pines(p, i, i == 3 ? 34. : i == 4 ? 19. : 9., i == 3 ? .050 : i == 4 ? .105 : .23));
    if (i == 3) {
      vec3 b = house(p - HOUSE);
      d = min(d, b.x);
      if (b.x < .0) lamp = b.y;
    }
    float m = cover(d, w * (1.5 - .1 * k));
    // brushed cliff: dry vertical strokes, paler toward the mist at its foot
    float dep = max(h - p.y, 0.);
    float br = ridged(vec2(p.x * (9. + k * 3.) + .9 * fbm(p * 6., 3), p.y * 3.2 + k * 4.), 5);
    float base = .63 - .112 * k;
    float lit = base + (br - .42) * (.15 - .012 * k) * exp(-dep * 2.);
    float mist = 1. - exp(-pow(dep / (.17 + .05 * k), 1.5));
    mist *= .55 + .75 * fbm(p * vec2(1.8, 5.) + k * 5., 4);
    if (i == 5) mist *= .25;
    float c = mix(lit, .74 - .045 * k, sat(mist));
    if (i == 3 && p.y > HOUSE.y - .004 && house(p - HOUSE).x < .003) c = .155;
    l = mix(l, c, m);
    if (i > 3) lamp *= 1. - m;
  }
  vec2 g = p - HOUSE - vec2(0, .10);
  float R2 = dot(g, g);
  lamp = lamp * 1.05 + .055 * exp(-R2 * 260.) + .05 * exp(-sqrt(R2) * 9.);
  // three cranes
  for (int i = 0; i < 3; i++) {
    float k = float(i);
    vec2 b = (p - vec2(-.14 + .085 * k, .36 + .045 * k - .03 * k * k)) / (.030 - .004 * k);
    float wing = abs(b.y - .42 * sqrt(abs(b.x) + .0001) + .30 * b.x * b.x) - .05 * (1. - abs(b.x));
    l = mix(l, .22, cover(max(wing, abs(b.x) - 1.), .05) * .85);
  }
  return vec2(l, lamp);
}
vec3 grade(vec2 c) {
  vec3 k = inks(c.x, vec3(.060, .052, .046), vec3(.245, .205, .160), vec3(.600, .505, .370),
                vec3(.955, .865, .690));
  return k + c.y * vec3(1.0, .62, .22);
}
