// flooded terraces under the moon; whoever keeps the smallest field is still awake
const float HZ = .20;
const vec2 HUT = vec2(.30, -.085);
vec2 pic(vec2 p, vec2 px) {
  float w = 1.3 / uRes.y, lamp = 0.;
  float cl = fbm(p * vec2(.8, 2.8) + vec2(6., 1.), 6);
  float sky = mix(.80, .22, ss(.15, 1.1, p.y + .34 * (cl - .5)));
  float l = sky;
  vec2 m = p - vec2(-.34, .56);
  l = mix(l + .16 * exp(-length(m) * 3.2), 1., cover(length(m) - .095, .003));
  for (int i = 0; i < 3; i++) {
    float k = float(i), h = HZ + .20 - .085 * k + .30 * (fbm(vec2(p.x * (1.3 + .5 * k) + k * 5., 7.), 6) - .5);
    l = mix(l, mix(.52 - .08 * k, .80, exp(-max(p.y - HZ, 0.) * (6. + 2. * k))), cover(p.y - h, w * 1.5));
  }
  // steps in the slope: each holds a piece of the sky
  float y = HZ - p.y;
  if (y > 0.) {
    float t = .42 / (y + .055);
    vec2 g = vec2(p.x * t, t);
    float e = 5.2 * log(t) + 1.55 * fbm(vec2(g.x * .62, t * .55) + 3., 3) + .55 * sin(g.x * .9 + 1.3 * log(t));
    float id = floor(e), f = fract(e), a = h1(id * 3.3);
    float mir = mix(.30, .90, ss(.95, .05, y)) - .10 * a + .07 * (fbm(vec2(p.x * 4. + id, p.y * 50.), 3) - .5);
    mir += .34 * exp(-pow((p.x + .34 + .03 * sin(p.y * 90.)) / .085, 2.)) * (.5 + .5 * a);
    // rice in rows in some of them
    float rows = step(.45, a) * ss(.15, .5, abs(fract(g.x * 11. + a * 7.) - .5)) * ss(.12, .5, abs(fract(f * 4.) - .5));
    mir = mix(mir, .27, .55 * rows * ss(.10, .35, y));
    float bank = ss(.20 - .06 * y, .10 - .05 * y, f);
    float v = mix(mir, .155 + .06 * (fbm(p * vec2(30., 60.), 3) - .5), bank);
    v += .16 * ss(.035, .0, abs(f - .20 + .06 * y)) * ss(1.2, .2, y);
    l = mix(v, .80, .80 * exp(-y * 7.5));
  }
  // the hut with its tree
  vec2 c = p - HUT;
  float d = max(abs(c.x) - .070, abs(c.y - .025) - .045);
  float roof = max(abs(c.x) - .112 + (c.y - .062) * .95, abs(c.y - .105) - .047);
  vec2 t = c - vec2(.165, .0);
  float tree = max(abs(t.x + .012 * sin(t.y * 30.)) - .006, abs(t.y - .05) - .085);
  for (int i = 0; i < 6; i++) {
    float a = float(i) * 1.05;
    tree = min(tree, length(t - vec2(.046 * cos(a), .172 + .036 * sin(a))) - .046 - .030 * (fbm(t * 40., 4) - .5));
  }
  l = mix(l, .21, cover(d, w));
  l = mix(l, .105 + .05 * cos(c.x * 330.) * step(c.y, .15), cover(min(roof, tree), w));
  vec2 q = c - vec2(-.018, .022);
  float win = cover(max(abs(q.x) - .017, abs(q.y) - .019), w) * ss(.0006, .0024, min(abs(q.x), abs(q.y)));
  lamp = win + .13 * exp(-length(q) * 11.);
  lamp += .20 * exp(-pow((p.x - HUT.x + .02) / .035, 2.)) * ss(-.13, -.17, p.y) * exp((p.y + .13) * 5.) * step(.2, fract(p.y * 31.));
  // somebody in the field with a hoe on the shoulder
  vec2 s = (p - vec2(-.10, -.40)) / 1.15;
  float z = seg(s, vec2(0, .0), vec2(.004, .070)) - .0125 + .05 * max(s.y - .05, 0.);
  z = min(z, length(s - vec2(.004, .094)) - .0105);
  z = min(z, max(abs(s.x - .004) - .034 + (s.y - .094) * 1.5, abs(s.y - .103) - .008));
  z = min(z, seg(s, vec2(-.050, .124), vec2(.045, .046)) - .0018);
  z = min(z, seg(s, vec2(-.050, .124), vec2(-.064, .108)) - .0040);
  l = mix(l, .060, cover(z, w));
  return vec2(l, lamp);
}
vec3 grade(vec2 c) {
  vec3 k = inks(c.x, vec3(.042, .058, .060), vec3(.150, .205, .195), vec3(.450, .560, .510), vec3(.93, .95, .82));
  return k + c.y * vec3(1.05, .70, .26);
}
