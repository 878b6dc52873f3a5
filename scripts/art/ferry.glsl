// the evening ferry before the sun; one window is lit
const float HZ = -.13, FO = 1.5;
vec2 env(vec2 q, float w) {
  float cl = fbm(q * vec2(.7, 3.2) + vec2(2., 5.), 6);
  float l = mix(.72, .17, ss(.0, 1.05, q.y + .34 * (cl - .5)));
  vec2 s = q - vec2(-.20, .085);
  float r = length(s), band = ss(.48, .60, fbm(q * vec2(1.3, 15.) + 3., 4));
  l += .20 * exp(-r * 2.3);
  l = mix(l, 1., cover(r - .235, .004) * (1. - .62 * band * ss(.22, .02, q.y)));
  float h = .012 + .10 * fbm(vec2(q.x * 1.7 + 4., 1.), 6) * ss(.35, 1.3, abs(q.x + .1));
  l = mix(l, .46, cover(q.y - h, w * 1.6) * .9);
  vec2 b = (q - vec2(.13, .004 + .0022 * sin(6.2832 * uTime))) * 1.05;
  float d = max(abs(b.x + .02) - .205 - .55 * b.y - .9 * b.y * step(0., b.x), abs(b.y - .018) - .024);
  d = min(d, box(b - vec2(-.035, .060), vec2(.160, .019)));
  d = min(d, box(b - vec2(-.045, .098), vec2(.118, .017)));
  d = min(d, box(b - vec2(.030, .128), vec2(.030, .014)));
  d = min(d, max(abs(b.x + .082 + .12 * (b.y - .13)) - .019, abs(b.y - .140) - .030));
  d = min(d, seg(b, vec2(.036, .13), vec2(.036, .205)) - .0016);
  d = min(d, seg(b, vec2(.036, .198), vec2(.172, .052)) - .0007);
  d = min(d, seg(b, vec2(.172, .040), vec2(.172, .092)) - .0013);
  l = mix(l, .085, cover(d, w));
  // the windows show the sky behind, but for one
  float n = b.x / .0235, wi = ss(.40, .30, abs(fract(n) - .5)) * cover(abs(b.y - .062) - .0078, w) * step(abs(b.x + .035), .146);
  float is = step(abs(floor(n) - 2.), .5);
  l = mix(l, .40, wi * (1. - is) * .75);
  float up = ss(.40, .30, abs(fract(n) - .5)) * cover(abs(b.y - .100) - .0065, w) * step(abs(b.x + .045), .105);
  l = mix(l, .36, up * .7);
  vec2 e = b - vec2(.0588, .062);
  float lamp = wi * is * 1.2 + .14 * exp(-length(e) * 15.) + .05 / (1. + dot(e, e) * 1500.);
  // smoke, drawn out behind her
  vec2 m = b - vec2(-.09, .175);
  float dr = max(-m.x, 0.);
  l = mix(l, .30, .5 * exp(-pow((m.y - .55 * dr + .25 * dr * dr) / (.012 + .13 * dr), 2.)) * ss(.01, -.03, m.x) * exp(-dr * 3.4) *
                      (.5 + fbm(m * vec2(9., 14.) + .5 * vec2(cos(6.2832 * uTime), sin(6.2832 * uTime)), 4)));
  return vec2(l, lamp);
}
vec2 pic(vec2 p, vec2 px) {
  float w = 1.3 / uRes.y;
  vec2 c = p.y > HZ ? env(vec2(p.x, p.y - HZ), w) : water(p, px, HZ, FO, .60, .120, .050);
  if (p.y < HZ) c.x *= mix(1.04, .62, sat((HZ - p.y) / .85));
  c.x = mix(c.x, .66, .40 * exp(-abs(p.y - HZ) * 50.));
  for (int i = 0; i < 4; i++) { // gulls
    float k = float(i);
    vec2 b = (p - vec2(.34 + .10 * k, .42 + .05 * sin(k * 2.2))) / (.030 - .004 * k);
    float f = abs(b.y - .5 * cos(6.2832 * uTime * (2. + k)) * sqrt(abs(b.x) + .0001) + .35 * b.x * b.x) - .06 * (1. - abs(b.x));
    c.x = mix(c.x, .20, cover(max(f, abs(b.x) - 1.), .06) * .8);
  }
  return c;
}
vec3 grade(vec2 c) {
  vec3 k = inks(c.x, vec3(.062, .045, .060), vec3(.255, .150, .165), vec3(.690, .400, .330), vec3(1., .800, .610));
  return k + c.y * vec3(1.05, .74, .32);
}
