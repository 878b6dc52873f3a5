const float HZ = .08, FO = 1.45;
float wv(vec2 u) {
  u += .9 * vec2(vn(u * .8), vn(u * .8 + 5.));
  vec2 a = 1. - abs(sin(u)), b = abs(cos(u));
  a = mix(a, b, a);
  return pow(1. - pow(a.x * a.y, .62), 3.4);
}
float ht(vec2 w, int n) {
  float h = 0., a = .62, f = .28;
  vec2 u = w;
  for (int i = 0; i < n; i++) {
    h += a * (wv(u * f + float(i) * 2.3) + .5 * wv(u * f * vec2(.8, 1.1) - float(i)));
    a *= .34;
    f *= 1.95;
    u = R * u;
  }
  return h * .92 + .55 * vn(w * .11 + 2.);
}
vec2 sky(vec2 q, float w) {
  float cl = fbm(q * vec2(.9, 2.) + vec2(1., 6.), 7);
  float l = mix(.62, .20, ss(.0, 1.05, q.y));
  l += .42 * (cl - .48) * ss(.0, .3, q.y);
  vec2 m = q - vec2(.44, .60);
  float r = length(m);
  float th = ss(.62, .40, cl);
  l += .40 * exp(-r * 3.4) + (.6 * cover(r - .070, .004)) * (.25 + .75 * th);
  // a small sail with a lamp at the mast
  vec2 b = (q - vec2(.08, -.012)) * mat2(.985, -.17, .17, .985) * .86;
  float d = max(b.y + .004 - .9 * b.x * b.x * 4., -(b.y + .034 - 1.6 * b.x * b.x));
  d = max(d, abs(b.x) - .090);
  d = min(d, seg(b, vec2(.0, 0.), vec2(.0, .195)) - .0020);
  float s1 = max(max(-(b.x - .007), b.y - .178),
                 max(b.x - .008 - .084 * pow(sat((.182 - b.y) / .17), .72), -(b.y - .018)));
  float s2 =
      max(max(max(b.x + .007, b.y - .15), -(b.y - .022)), -(b.x + .007 + .062 * sat((.150 - b.y) / .13)));
  d = min(d, min(s1, s2));
  float bat =
      ss(.0016, .0, abs(fract(b.y / .030) - .5) * .030) * step(s1, 0.) * step(b.y, .17) * step(.02, b.y);
  l = mix(l, .13 + .07 * bat, cover(d, w));
  vec2 e = b - vec2(-.066, .030);
  float rr = length(e);
  return vec2(l, 1. * exp(-rr * rr / .00011) + .17 * exp(-rr * 12.) + .05 / (1. + rr * rr * 1800.));
}
vec2 pic(vec2 p, vec2 px) {
  float w = 1.3 / uRes.y;
  vec3 rd = normalize(vec3(p.x, p.y - HZ, FO)), ro = vec3(0, 2.75, 0);
  vec2 q = p - vec2(0, HZ);
  float t = .7, hit = 0.;
  for (int i = 0; i < 150; i++) {
    vec3 x = ro + rd * t;
    float d = x.y - ht(x.xz, 4);
    if (d < .002 * t) {
      hit = 1.;
      break;
    }
    t += max(d * .42, .005 * t);
    if (t > 75.) break;
  }
  vec2 s = sky(vec2(q.x, max(q.y, -.09)), w);
  if (hit < .5) return s;
  vec3 x = ro + rd * t;
  float e = .0045 * t + .004;
  int n = 7;
  float h0 = ht(x.xz, n);
  vec3 N = normalize(vec3(h0 - ht(x.xz + vec2(e, 0), n), e, h0 - ht(x.xz + vec2(0, e), n)));
  float fr = pow(1. - sat(dot(N, -rd)), 4.5);
  vec3 r = reflect(rd, N);
  r.y = abs(r.y) + .02;
  vec2 rf = sky(min(r.xy / max(r.z, .3) * FO, vec2(3.)), .02);
  float l = .075 + .72 * fr * rf.x + .10 * ss(.75, 1.9, x.y) * sat(.5 + N.z);
  vec3 L = normalize(vec3(.30, .42, .86));
  // moonlight, broken by ripples too small for the waves
  float ripple = ss(.42, .78, ridged(x.xz * vec2(5.5, 3.2) + .5 * fbm(x.xz * 3., 3), 5));
  l += pow(sat(dot(r, L)), 60.) * (.10 + .95 * ripple) + .17 * pow(sat(dot(r, L)), 7.);
  // foam: on the crests and in torn threads behind them
  float th = ridged(x.xz * vec2(1.1, .8) + .8 * fbm(x.xz * 1.4, 3), 5);
  float fo = ss(1.30, 1.95, h0) * ss(.36, .70, th) + .30 * ss(.60, .80, th) * ss(.7, 1.3, h0);
  l += fo * .58 * exp(-t * .035);
  l = mix(l, .56, 1. - exp(-pow(t / 44., 1.7)));
  float lm = rf.y * .35 + .42 * exp(-pow((q.x - .02) / .05, 2.)) * ss(-.22, 0., q.y) * fr * 2.;
  return vec2(l, lm);
}
vec3 grade(vec2 c) {
  vec3 k =
      inks(c.x, vec3(.030, .062, .072), vec3(.105, .205, .222), vec3(.330, .520, .510), vec3(.82, .93, .88));
  return k + c.y * vec3(1.05, .72, .34);
}
