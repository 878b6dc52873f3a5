// rows of blossom on soft hills, dusk; a light in the cottage
float hill(float x, int i) {
  float k = float(i);
  if (i == 0) return .20 + .10 * sin(x * 1.3 + 1.) + .05 * sin(x * 3.1);
  if (i == 1) return .06 + .13 * sin(x * 1.15 - 1.2) + .03 * sin(x * 3.7 + 1.);
  if (i == 2) return -.14 + .15 * sin(x * 1.05 + 2.4) + .02 * sin(x * 4.);
  if (i == 3) return -.42 + .16 * sin(x * .95 + .2);
  return -.80 + .15 * sin(x * 1.1 + 3.6);
}
vec2 pic(vec2 p, vec2 px) {
  float w = 1.3 / uRes.y;
  float cl = fbm(p * vec2(.8, 2.6) + vec2(3., 7.), 6);
  float l = mix(.82, .20, ss(.1, 1.1, p.y + .30 * (cl - .5)));
  vec2 s = p - vec2(.52, .44);
  float r = length(s);
  l += .30 * exp(-r * 2.6);
  l = mix(l, 1., cover(r - .085, .003) * .92);
  l += .16 * ss(.50, .72, cl) * ss(.0, .5, p.y);
  float lamp = .06 * exp(-r * 2.4);
  for (int i = 0; i < 5; i++) {
    float k = float(i);
    float h = hill(p.x, i);
    // ground with mown rows that follow the hill
    float dep = h - p.y;
    float rows = .5 + .5 * cos((p.x * (2.2 + .3 * k) + dep * 2.6 * sin(k * 2. + p.x)) * 30. / (1. + k * .55));
    float g = .50 - .105 * k + .030 * (rows - .5) + .10 * exp(-dep * 13.) - .12 * ss(0., .5, dep) +
              .05 * (fbm(p * vec2(14., 40.), 3) - .5);
    float mk = cover(-dep, w);
    l = mix(l, g, mk);
    lamp *= 1. - mk;
    // cottage on the third hill
    if (i == 2) {
      vec2 c = p - vec2(-.36, hill(-.36, 2) - .012);
      float b = max(abs(c.x) - .070, abs(c.y - .035) - .045);
      float ro = max(abs(c.x) - .098 + (c.y - .076) * .95, -(c.y - .070));
      ro = max(ro, c.y - .145);
      float ch = max(abs(c.x - .042) - .0105, abs(c.y - .135) - .034);
      float m = cover(min(min(b, ro), ch), w);
      l = mix(l, ro < .002 ? .15 : .30, m);
      vec2 q = c - vec2(-.022, .038);
      float wn = cover(max(abs(q.x) - .0165, abs(q.y) - .0165), w) * ss(.0008, .0024, abs(q.x)) *
                 ss(.0008, .0024, abs(q.y));
      lamp = max(lamp * (1. - m), wn * 1.2);
      lamp += .12 * exp(-length(q) * 17.);
      vec2 sm = c - vec2(.042 + .10 * max(c.y - .17, 0.) + .012 * sin(c.y * 30.), .17);
      l += .13 * exp(-pow(sm.x / (.010 + .12 * max(sm.y, 0.)), 2.)) * ss(0., .02, sm.y) *
           exp(-max(sm.y, 0.) * 6.);
    }
    // trees in rows down the slope, painted far to near
    float N = i == 0 ? 20. : i == 1 ? 13.5 : i == 2 ? 8.6 : i == 3 ? 5.2 : 2.9;
    float S = 1.02 / N;
    for (int ro = 0; ro < (i == 4 ? 1 : i == 3 ? 2 : 3); ro++) {
      float rw = float(ro);
      for (int o = -1; o <= 1; o++) {
        float id = floor(p.x * N + rw * .5) + float(o);
        float rr = h1(id * 1.7 + k * 9. + rw * 4.);
        if (rr < .26) continue;
        float X = (id + .5 - rw * .5 + .30 * (rr - .5)) / N;
        if (i == 2 && abs(X + .36) < .17) continue;
        float Y = hill(X, i) - rw * S * .80 - .02 * S;
        float R2 = S * (.40 + .13 * h1(id + k));
        vec2 c = p - vec2(X, Y + R2 * 1.28);
        float tr = max(abs(c.x + .08 * c.y) - S * .040, abs(c.y + R2 * 1.0) - R2 * .55);
        l = mix(l, .20 - .02 * k, cover(tr, w) * .9);
        float a = atan(c.y, c.x);
        float f = fbm(c / S * 5.5 + id * 3., 5);
        float d = length(c * vec2(.90, 1.06)) - R2 * (.74 + .50 * f);
        float m = cover(d, w * 1.3 + S * .018);
        // blossom: light from the low sun, deep underneath, single petals
        float li = .5 + .55 * dot(normalize(vec2(.60, .72)), c / R2);
        float pe = ss(.50, .78, fbm(c / S * 26. + id, 3));
        float cl2 = ss(.35, .7, fbm(c / S * 8. + id * 7., 4));
        float v = mix(.24, 1.0, pow(sat(li * .70 + .34 * cl2 - .04), 1.25)) + .16 * (pe - .35) - .055 * k;
        v = mix(v, .80, .30 * exp(-k * .9));
        l = mix(l, v, m);
        lamp *= 1. - m;
      }
    }
    // evening mist in the folds
    l = mix(l, .80,
            .30 * exp(-k * .55) * ss(.05, .30, dep) * ss(.35, .75, fbm(p * vec2(1.6, 5.) + k * 3., 4)));
  }
  // petals on the wind, near ones out of focus
  for (int i = 0; i < 3; i++) {
    float k = float(i);
    float n = 3.4 + k * 3.3;
    vec2 q = p * n + vec2(k * 3., p.x * 1.2);
    vec2 id = floor(q), f = fract(q) - .5 - (h22(id + k * 5.) - .5) * .6;
    float a = h2(id + 3.) * 6.28;
    f = mat2(cos(a), sin(a), -sin(a), cos(a)) * f;
    float R3 = .030 + .035 * h2(id + 9.);
    float d = length(f * vec2(1., 1.9)) - R3;
    l = mix(l, .93, ss(.030 / (1. + k), -.012, d) * step(.62, h2(id + 21.)) * (.40 + .18 * k));
  }
  return vec2(l, lamp);
}
vec3 grade(vec2 c) {
  vec3 k = inks(c.x, vec3(.085, .055, .060), vec3(.300, .195, .190), vec3(.690, .470, .420),
                vec3(.985, .865, .770));
  return k + c.y * vec3(1.05, .70, .26);
}
