// an orchard in blossom at dusk; a light in the cottage below the near bough
const vec2 HOME = vec2(.20, -.165);
float hill(float x, int i) {
  if (i == 0) return .17 + .07 * sin(x * 1.3 + 2.2) + .035 * sin(x * 3.1);
  if (i == 1) return .02 + .09 * sin(x * 1.25 - 1.0) + .02 * sin(x * 3.7 + 1.);
  if (i == 2) return -.17 + .085 * sin(x * 1.15 + 2.0) + .012 * sin(x * 4.);
  if (i == 3) return -.45 + .10 * sin(x * 1.05 + .4) + .010 * sin(x * 5. + 2.);
  return -.80 + .11 * sin(x * 1.2 + 3.4);
}
// the footpath from the cottage to the reader
float path(float y) { return HOME.x - .10 + .20 * cos((y - HOME.y) * 4.6) + .30 * (HOME.y - y); }
float track(vec2 p) { return abs(p.x - path(p.y)) - .012 - .075 * (HOME.y - p.y); }
// the near bough: limbs as thick lines, gnarled by noise
float bough(vec2 p) {
  p += .030 * (vec2(fbm(p * 4.5, 3), fbm(p * 4.5 + 9., 3)) - .5);
  float d = seg(p, vec2(1.50, -.10), vec2(1.06, .40)) - .040;
  d = min(d, seg(p, vec2(1.06, .40), vec2(.74, .66)) - .026);
  d = min(d, seg(p, vec2(.74, .66), vec2(.36, .76)) - .015);
  d = min(d, seg(p, vec2(.36, .76), vec2(.02, .72)) - .008);
  d = min(d, seg(p, vec2(1.06, .40), vec2(1.10, .78)) - .022);
  d = min(d, seg(p, vec2(1.10, .78), vec2(.92, 1.10)) - .015);
  d = min(d, seg(p, vec2(.90, .53), vec2(.62, .44)) - .012);
  d = min(d, seg(p, vec2(.62, .44), vec2(.44, .33)) - .007);
  d = min(d, seg(p, vec2(.58, .71), vec2(.40, .94)) - .008);
  d = min(d, seg(p, vec2(1.10, .62), vec2(1.36, .80)) - .012);
  return min(d, seg(p, vec2(1.24, .20), vec2(.98, .10)) - .010);
}
// five petals, seen from a little aside; gives distance and shade
vec2 flower(vec2 q, float R, vec2 seed) {
  float t = 6.283 * seed.x, c = cos(t), s = sin(t);
  q = mat2(c, s, -s, c) * q;
  q.y *= 1.05 + .75 * seed.y;
  float a = atan(q.y, q.x), r = length(q) / R, f = abs(cos(a * 2.5));
  float d = (r - .60 - .40 * pow(f, .45)) * R;
  float v = .96 - .20 * ss(.38, .0, f) * ss(.1, .5, r) - .26 * ss(.34, .10, r) + .10 * (r - .5);
  return vec2(d, v - .22 * h1(seed.x * 91.) * seed.y);
}
vec2 pic(vec2 p, vec2 px) {
  float w = 1.3 / uRes.y;
  float cl = fbm(p * vec2(.8, 2.9) + vec2(3., 7.), 6);
  float l = mix(.84, .16, ss(.06, 1.08, p.y + .30 * (cl - .5)));
  l += .14 * ss(.50, .72, cl) * ss(.0, .5, p.y);
  vec2 s = p - vec2(-.42, .30);
  float r = length(s);
  l += .12 * exp(-r * 2.4);
  l = mix(l, 1., cover(r - .082, .003) * ss(-.10, .03, s.y + .02 * cl));
  float lamp = 0.;
  for (int i = 0; i < 5; i++) {
    float k = float(i), h = hill(p.x, i), dep = h - p.y, mist = exp(-k * .62);
    float g = .47 - .095 * k + .05 * exp(-dep * 16.) + .05 * (fbm(p * vec2(12., 38.), 3) - .5);
    g = mix(g, .84, mist * (.30 + .62 * ss(.0, .20, dep)));
    if (i > 1) g += (.16 - .012 * k) * ss(.012, -.012, track(p) + .012 * (fbm(p * 24., 3) - .5)) * ss(-.01, .03, dep);
    float m = cover(-dep, w);
    l = mix(l, g, m);
    lamp *= 1. - m;
    if (i == 2) { // the cottage
      vec2 c = p - vec2(HOME.x, hill(HOME.x, 2) - .010);
      float wall = max(abs(c.x) - .078, abs(c.y - .030) - .042);
      float roof = max(max(abs(c.x) - .108 + (c.y - .068) * .80, .062 - c.y), c.y - .138);
      roof = min(roof, max(abs(c.x - .046) - .011, abs(c.y - .140) - .030));
      l = mix(l, .28, cover(wall, w));
      l = mix(l, .17, cover(roof, w));
      vec2 q = c - vec2(-.022, .032);
      float win = cover(max(abs(q.x) - .017, abs(q.y) - .017), w) * ss(.0006, .0022, min(abs(q.x), abs(q.y)));
      lamp = max(lamp * (1. - cover(wall, w)), win * .92) + .11 * exp(-length(q) * 15.);
      vec2 sm = c - vec2(.046 + .16 * max(c.y - .17, 0.) + .012 * sin(c.y * 26.), .172);
      l += .12 * exp(-pow(sm.x / (.009 + .13 * max(sm.y, 0.)), 2.)) * ss(0., .02, sm.y) * exp(-max(sm.y, 0.) * 6.);
    }
    // trees in rows, as soft clouds of blossom
    float N = 17. * pow(.66, k), S = 1. / N;
    if (i < 4)
      for (int ro = 0; ro < 3; ro++)
        for (int o = -1; o <= 1; o++) {
          float rw = float(ro), id = floor(p.x * N + rw * .5) + float(o), rr = h1(id * 1.7 + k * 9. + rw * 4.);
          float X = (id + .5 - rw * .5 + .24 * (rr - .5)) * S;
          if (rr < .16 || (i == 2 && abs(X - HOME.x) < .17) || (i == 3 && abs(X - HOME.x) < .20 && ro == 0)) continue;
          float R = S * (.40 + .12 * rr);
          vec2 c = p - vec2(X, hill(X, i) - rw * S * .62 + R * .92);
          if (length(c) > 2. * R || (i > 1 && track(p - c - vec2(0, R)) < R * .95)) continue;
          l = mix(l, mix(.09, .74, mist * .8), cover(max(abs(c.x) - S * .032, abs(c.y + R) - R * .36), w));
          // a crown of three heaps
          float f = (fbm(c / S * 6. + id * 3., 5) - .5) * R * .55;
          float d = min(length(c - R * vec2(-.42, -.10)) - R * .50, length(c - R * vec2(.42, -.14)) - R * .48);
          d = min(d, length(c - R * vec2(.02, .22)) - R * .56) - f;
          float li = .5 + .5 * dot(c / R, vec2(-.50, .80)) + .9 * f / R;
          float v = mix(.40, 1.02, ss(.05, 1.05, li)) - .040 * k;
          v += .09 * (fbm(c / S * 22. + id, 2) - .5);
          float mc = cover(d, w + .012 * S);
          l = mix(l, mix(v, .86, mist * .42), mc);
          lamp *= 1. - mc;
        }
    l = mix(l, .86, .34 * mist * ss(.02, .22, dep) * ss(.35, .75, fbm(p * vec2(1.6, 5.) + k * 3., 4)));
  }
  // the near bough with its flowers, far ones first
  l = mix(l, .085, cover(bough(p), w));
  for (int j = 0; j < 3; j++) {
    float J = float(j), n = 17. - 3.2 * J;
    for (int a = 0; a < 9; a++) {
      vec2 id = floor(p * n) + vec2(a % 3, a / 3) - 1., e = h22(id + J * 41.), c = (id + .5 + (e - .5) * .9) / n;
      float near = bough(c);
      if (near > .050 + .030 * e.y || h2(id + 3. + J) < .30 || c.x < -.06) continue;
      vec2 f = flower(p - c, (.58 + .22 * e.x) / n, h22(id * 1.3 + J));
      l = mix(l, f.y - .16 + .07 * J, cover(f.x, w));
      lamp *= 1. - cover(f.x, w);
    }
  }
  // petals on the wind
  for (int i = 0; i < 2; i++) {
    float k = float(i), n = 4.2 + k * 3.6;
    vec2 q = p * n + vec2(k * 3., p.x * 1.4), id = floor(q), f = fract(q) - .5 - (h22(id + k * 5.) - .5) * .6;
    float a = h2(id + 3.) * 6.28, c = cos(a), s2 = sin(a);
    f = mat2(c, s2, -s2, c) * f;
    float d = length(f * vec2(1., 2.1)) - .032 - .022 * h2(id + 9.);
    l = mix(l, .95, ss(.012, -.012, d) * step(.80, h2(id + 21.)) * .8);
  }
  return vec2(l, lamp);
}
vec3 grade(vec2 c) {
  vec3 k = inks(c.x, vec3(.085, .055, .060), vec3(.300, .195, .190), vec3(.690, .470, .420),
                vec3(.985, .865, .770));
  return k + c.y * vec3(1.05, .70, .26);
}
