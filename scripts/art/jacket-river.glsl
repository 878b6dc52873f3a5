const float HZ = -.24, FO = 1.5;
#define RAFT vec2(-.20 + .006 * sin(6.2832 * uTime), -.47)
float karst(vec2 q, int i) {
  float k = float(i);
  float x = q.x + .060 * (fbm(q * vec2(5., 3.) + k * 5., 5) - .5) +
            .022 * (fbm(q * vec2(26., 14.) + k, 3) - .5),
        h = 0.;
  for (int j = 0; j < 13; j++) {
    float J = float(j);
    float c = (J - 6.) * .27 + .25 * (h1(J * 3.3 + k * 7.) - .5),
          H = (.10 + .62 * pow(h1(J * 1.9 + k * 3.7 + .3), 1.6)) * (1.08 - .11 * k),
          W = .075 + .12 * h1(J + k * 11.);
    H *= mix(1., .16, exp(-pow((c + .06 - .10 * k) / (.22 + .15 * k), 2.)));
    float a = abs(x - c - .25 * W * (h1(J * 7.) - .5) * q.y / .3) / W;
    h = max(h, H * pow(sat(1. - pow(a, 1.5 + 1.1 * h1(J + k))), .50 + .45 * h1(J * 2. + k)));
  }
  return h + .030 * (fbm(vec2(x * 30., k), 5) - .5) + .010 * vn(vec2(x * 150., k)) + .008;
}
vec2 env(vec2 q, float w) {
  float cl = fbm(q * vec2(.8, 2.8) + 3., 6);
  float l = mix(.82, .30, ss(0., 1.15, q.y + .34 * (cl - .5)));
  vec2 m = q - vec2(.30, .74);
  l += .16 * exp(-dot(m, m) * 9.);
  for (int i = 4; i >= 0; i--) {
    float k = float(i);
    float h = karst(q, i);
    float dep = h - q.y;
    float br = ridged(vec2(q.x * 15. + fbm(q * 9., 3), q.y * 5.) + k * 3., 5);
    float c = .16 + .125 * k + (br - .42) * (.16 - .022 * k);
    float mist = exp(-max(q.y, 0.) * (8.5 - .9 * k)) * (.55 + .7 * fbm(q * vec2(1.7, 6.) + k * 4., 4));
    c = mix(c, .80, sat(mist + .05 * k));
    l = mix(l, c, cover(-dep, w * (1. + .5 * k)));
  }
  // band of cloud across the valley
  l = mix(l, .84,
          .62 * ss(.46, .80, fbm(q * vec2(1.2, 7.) + vec2(8., 1.), 5)) * exp(-pow((q.y - .24) / .15, 2.)));
  return vec2(l, 0.);
}
vec2 pic(vec2 p, vec2 px) {
  float w = 1.3 / uRes.y;
  vec2 c = p.y > HZ ? env(vec2(p.x, p.y - HZ), w) : water(p, px, HZ, FO, .55, .040, .022);
  if (p.y < HZ) {
    float f = sat((HZ - p.y) / .76);
    c.x = mix(c.x * 1.06 + .03, c.x * .62, f);
  }
  c.x = mix(c.x, .80, .55 * exp(-abs(p.y - HZ) * 40.));
  vec2 b = p - RAFT;
  for (int m = 0; m < 2; m++) {
    vec2 v = m == 0 ? vec2(b.x + .012 * (vn(vec2(p.x * 20., p.y * 160.)) - .5), -b.y - .016) : b;
    float d = max(abs(v.y + .004 - .35 * v.x * v.x) - .0045, abs(v.x) - .105);
    vec2 f = v - vec2(.030, 0.);
    d = min(d, seg(f, vec2(0, .0), vec2(.002, .050)) - .0085 + .05 * max(f.y - .038, 0.));
    d = min(d, length(f - vec2(.002, .068)) - .0075);
    d = min(d, max(abs(f.x - .002) - .021 + (f.y - .070) * 1.7, abs(f.y - .0755) - .0055));
    d = min(d, seg(v, vec2(.046, .125), vec2(.066, -.03)) - .0013);
    d = min(d, seg(v, vec2(-.074, 0.), vec2(-.074, .050)) - .0012);
    d = min(d, seg(v, vec2(-.074, .050), vec2(-.060, .047)) - .0012);
    vec2 e = v - vec2(-.060, .034);
    float r = length(e);
    float lm = exp(-pow(length(e * vec2(1., .75)) / .0085, 4.)) + .11 * exp(-r * 16.);
    float a = m == 0 ? .45 * step(b.y, -.008) : 1.;
    c.x = mix(c.x, .055, cover(d, w) * a);
    c.y += lm * a * (m == 0 ? .55 * step(b.y, -.010) : 1.);
  }
  // reeds, near
  float d = 1.;
  for (int i = 0; i < 26; i++) {
    float k = float(i);
    float x0 = .62 + .032 * k + .02 * h1(k);
    float H = .20 + .30 * h1(k * 2.7) * ss(.5, 1.2, x0);
    vec2 v = p - vec2(x0, -1.);
    float y = sat(v.y / H);
    float bend = (.10 * h1(k * 5.) - .13) * y * y;
    d = min(d, max(abs(v.x - bend) - .0042 * (1. - y) - .0006, v.y - H));
    if (h1(k * 9.) > .55) {
      vec2 t = v - vec2(bend, H - .012);
      d = min(d, length(t * vec2(1., .26)) - .0052);
    }
  }
  c = mix(c, vec2(.050, 0.), cover(d, w));
  return c;
}
vec3 grade(vec2 c) {
  vec3 k = inks(c.x, vec3(.045, .065, .055), vec3(.165, .215, .180), vec3(.470, .545, .430),
                vec3(.865, .880, .720));
  return k + c.y * vec3(1.05, .66, .26);
}
