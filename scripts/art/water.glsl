// still or moving water below the horizon HZ: it mirrors env(), the world above it
vec2 env(vec2 q, float w);
vec2 slope(vec2 w, float t, float amp) {
  vec2 s = vec2(0);
  float a = amp, f = 1.9;
  for (int i = 0; i < 6; i++) {
    float fade = 1. / (1. + pow(t * f * .016, 2.));
    vec2 d = vec2(cos(float(i) * 2.1 + .4), sin(float(i) * 2.1 + .4));
    float turn = 6.2832 * uTime, at = float(i) * 1.7;
    vec2 u = w * f + d * 3. + .55 * (vec2(cos(turn + at), sin(turn + at)) - vec2(cos(at), sin(at)));
    float e = .02;
    float c = vn(u);
    s += a * fade * vec2(vn(u + vec2(e, 0)) - c, vn(u + vec2(0, e)) - c) / e * .55;
    a *= .74;
    f *= 1.93;
  }
  return s;
}
vec2 water(vec2 p, vec2 px, float HZ, float FO, float cam, float amp, float rough) {
  vec3 rd = normalize(vec3(p.x, p.y - HZ, FO));
  float t = cam / max(-rd.y, .0015);
  vec2 w = t * rd.xz;
  vec2 s = slope(w, t, amp), acc = vec2(0);
  float rg = rough * (.2 + ss(0., 26., t));
  for (int i = 0; i < 14; i++) {
    vec2 j = (h22(px + float(i) * 13.7) - .5) * 2.;
    vec3 n = normalize(vec3(-s.x + j.x * rg * .5, 1., -s.y + j.y * rg));
    vec3 r = reflect(rd, n);
    r.y = abs(r.y) + .002;
    acc += env(r.xy / max(r.z, .2) * FO, .006);
  }
  acc /= 14.;
  float fr = .10 + .90 * pow(1. - sat(-rd.y * 1.25 + .02), 4.);
  return vec2(acc.x * fr * .88 + .028, acc.y * (fr * .9 + .3) * 1.5);
}
