// a small post office at dusk: its keeper sits on the sill and watches the harbour
vec2 pic(vec2 p, vec2 px) {
  float w = 1.3 / uRes.y, lamp = 0.;
  // outside: sea, islands, a far sail
  float cl = fbm(p * vec2(.9, 3.) + vec2(4., 2.), 6);
  float o = mix(.90, .46, ss(-.05, .95, p.y + .26 * (cl - .5)));
  vec2 mo = p - vec2(-.30, .42);
  o = mix(o + .12 * exp(-length(mo) * 4.), 1., cover(length(mo) - .085, .003));
  for (int i = 0; i < 3; i++) {
    float k = float(i), h = -.02 - .055 * k + .20 * fbm(vec2(p.x * (1.5 + .4 * k) + k * 6. + 1., 3.), 6) * ss(-.35 + .5 * k, .6, abs(p.x + .2 * k));
    o = mix(o, mix(.66 - .10 * k, .84, exp(-max(p.y + .06, 0.) * 14.)), cover(p.y - h, w * 1.6));
  }
  float sea = ss(.004, -.004, p.y + .055);
  o = mix(o, .74 - .30 * ss(-.06, -.55, p.y) + .10 * (fbm(vec2(p.x * 5., p.y * 60.), 4) - .5), sea);
  vec2 b = p - vec2(.23, -.052);
  float sail = min(max(max(-b.x, abs(b.y - .045) - .040), b.x - .045 * (1. - b.y / .085)), max(abs(b.x - .008) - .034 + .4 * abs(b.y), abs(b.y + .004) - .006));
  o = mix(o, .34, cover(sail, w));
  // the window in a dark room
  float l = .135 + .05 * (fbm(p * vec2(3., 9.), 4) - .5);
  l += .05 * ss(.45, .5, abs(fract(p.x * 5.) - .5)) * step(.80, abs(p.x));
  vec2 f = p - vec2(0, .16);
  float hole = max(abs(f.x) - .66, abs(f.y) - .60);
  float bars = min(min(abs(f.x) - .013, abs(f.y - .16) - .011), min(abs(abs(f.x) - .335) - .009, 9.));
  l = mix(l, o, cover(hole, w) * (1. - cover(bars, w)));
  l += .12 * ss(.030, .022, abs(hole - .035)) * step(0., hole);
  // the sill, with the light of the evening on its edge
  float sill = max(abs(p.x) - .76, abs(p.y + .475) - .035);
  l = mix(l, .20 + .28 * ss(-.455, -.442, p.y), cover(sill, w));
  l = mix(l, .070, ss(-.512, -.520, p.y));
  // parcels and a bundle of letters
  float d = box(p - vec2(.44, -.355), vec2(.115, .085));
  d = min(d, box(p - vec2(.415, -.225), vec2(.080, .045)));
  d = min(d, box(p - vec2(-.47, -.410), vec2(.105, .030)));
  for (int i = 0; i < 4; i++) d = min(d, box(p - vec2(-.46 + .012 * sin(float(i) * 2.), -.372 + .012 * float(i)), vec2(.085, .0035)));
  l = mix(l, .115, cover(d, w));
  float str = min(abs(p.x - .44 - .002) - .004, abs(p.y + .345) - .004);
  l = mix(l, .23, cover(max(str, box(p - vec2(.44, -.355), vec2(.113, .083))), w));
  // the cat
  vec2 c = (p - vec2(-.06, -.440)) / 1.12;
  float e = length((c - vec2(0, .105)) * vec2(1.18, .86)) - .112;
  e = min(e, length((c - vec2(.010, .205)) * vec2(1.25, .85)) - .080);
  vec2 h = c - vec2(.022, .305);
  e = min(e, length(h * vec2(.92, 1.08)) - .066);
  for (int i = 0; i < 2; i++) {
    float s = i == 0 ? -1. : 1.;
    vec2 a = h - vec2(s * .039, .040);
    e = min(e, max(abs(a.x - s * .30 * a.y) + a.y * .52 - .026, -a.y - .025));
  }
  vec2 t = c - vec2(-.072, .030);
  float ta = abs(length(t - vec2(-.055, .060)) - .066) - .0165;
  e = min(e, max(ta, t.y - .055 + .6 * (t.x + .05)));
  e = min(e, length(t - vec2(-.118, .074)) - .0165);
  e = max(e, -c.y - .002);
  float mc = cover(e, w);
  l = mix(l, .050 + .30 * ss(.012, .001, -e) * ss(.0, .25, c.y), mc);
  // the lamp over the counter
  vec2 g = p - vec2(.50, .30);
  float sh = max(abs(g.x) - .020 - .62 * max(.052 - g.y, 0.), abs(g.y - .012) - .042);
  sh = min(sh, max(abs(g.x) - .0022, -g.y + .05));
  l = mix(l, .060, cover(sh, w));
  vec2 u = g - vec2(0, -.040);
  float r = length(u);
  lamp = 1.1 * exp(-pow(length(u * vec2(.62, 1.25)) / .0205, 4.)) + .17 * exp(-r * 5.5) * ss(.05, -.05, u.y) + .05 * exp(-r * 7.);
  lamp += .34 * exp(-pow((p.x - .46) / .22, 2.)) * cover(min(d, sill), w) * ss(-.52, -.20, p.y);
  lamp += .30 * mc * ss(.016, .002, -e) * ss(-.05, .08, c.x);
  return vec2(l, lamp);
}
vec3 grade(vec2 c) {
  vec3 k = inks(c.x, vec3(.050, .048, .052), vec3(.195, .195, .200), vec3(.520, .530, .490), vec3(.95, .90, .76));
  return k + c.y * vec3(1.05, .68, .26);
}
