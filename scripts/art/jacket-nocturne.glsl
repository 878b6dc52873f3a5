// a lane after the rain; wet stones mirror the one street lamp
const float HZ = -.40, FO = 1.5;
const vec2 LAMP = vec2(.30, .74);
// whitewashed walls with stepped gables on both sides of the lane; far ones first
float walls(vec2 q, float l, float w) {
  for (int i = 4; i >= 0; i--)
    for (int side = 0; side < 2; side++) {
      float k = float(i), s = side == 0 ? -1. : 1., r = h1(k * 3.1 + float(side) * 7.7);
      float D = 1. + k * .85, e = (s * q.x - .235) * D - .46 - .10 * r;
      float wd = .34 + .10 * r, n = clamp(floor(e / wd), 0., 3.), f = e - n * wd;
      float H = 1.02 + .26 * r + .185 * n - .10 * step(2.5, n), y = q.y * D;
      float wall = max(-e, y - H);
      // each step wears a cap of tiles with lifted ends
      float u = clamp((f / wd - .5) * 2., -1.3, 1.3);
      float cap = max(abs(y - H - .022 - .030 * pow(abs(u), 6.)) - .026, abs(f - wd * .5) - wd * .5 - .035);
      if (n < .5) cap = min(cap, max(abs(y - H - .022 - .045 * pow(sat(.55 - e / .1), 1.6)) - .026 * ss(-.062, -.01, e), abs(e) - .060));
      float fog = sat(exp(-max(q.y, 0.) * 2.4) * (.20 + .17 * k) + .075 * k);
      // rain has run down the lime
      float st = fbm(vec2(e * 15. + k * 9., y * 1.4), 5), wet = ss(.35, .8, fbm(vec2(e * 5. + k, y * 4.), 4));
      float v = .300 + .15 * (st - .5) - .07 * wet - .09 * ss(.30, .0, H - y) * (.4 + st) - .020 * (3. - k);
      l = mix(l, mix(v, .56, fog), cover(wall, w * D));
      l = mix(l, mix(.050, .56, fog), cover(cap, w * D));
    }
  return l;
}
vec2 env(vec2 q, float w) {
  float cl = fbm(q * vec2(1.1, 1.9) + vec2(7., 1.), 6);
  float l = mix(.62, .17, ss(.0, 1.35, q.y)) + .22 * (cl - .5);
  l = walls(q, l, w);
  // lamp post
  vec2 e = q - LAMP;
  float R1 = length(e);
  float d = max(abs(e.x) - .0065 - .004 * ss(.55, .80, -e.y), e.y + .045);
  d = min(d, box(e + vec2(0, .045), vec2(.020, .004)));
  d = min(d, max(abs(e.x) - .027 + .0 + max(e.y - .032, 0.) * .95, abs(e.y - .046) - .015));
  d = min(d, max(abs(abs(e.x) - .017 - .10 * (e.y + .04) * .5) - .0014, abs(e.y + .002) - .040));
  d = min(d, max(abs(e.x) - .018, abs(e.y + .775) - .022));
  l = mix(l, .045, cover(d, w));
  float lamp = .95 * exp(-pow(length(e * vec2(1., .8)) / .0165, 4.)) +
               .34 * exp(-R1 * 4.4) * (.75 + .5 * fbm(q * vec2(3., 4.) + 2., 4)) +
               .05 / (1. + R1 * R1 * 700.);
  lamp += .26 * exp(-pow(e.x / (.035 + .42 * max(-e.y, 0.)), 2.)) * ss(.02, -.12, e.y) * exp(e.y * 1.1) *
          (.6 + .7 * fbm(q * vec2(4., 6.), 4));
  // someone under an umbrella, walking away
  vec2 f = (q - vec2(.045, 0.)) / 1.10;
  float b = max(abs(f.x) - .012 - .019 * sqrt(sat((.207 - f.y) / .026)) - .020 * ss(.19, .02, f.y), abs(f.y - .125) - .082);
  b = min(b, max(abs(abs(f.x - .004) - .014) - .0075, abs(f.y - .025) - .027));
  b = min(b, length(f - vec2(0, .221)) - .0175);
  vec2 u = f - vec2(.012, .215);
  float um = max(length(u * vec2(1., 1.15)) - .098, -(u.y - .022 - .010 * abs(cos(u.x * 64.))));
  b = min(b, um);
  b = min(b, seg(f, vec2(.012, .16), vec2(.012, .325)) - .0018);
  float mb = cover(b, w);
  l = mix(l, .050, mb);
  lamp *= 1. - mb * .93;
  lamp += mb * .16 * ss(.012, .0, abs(b)) * ss(-.03, .09, f.x);
  return vec2(l, lamp);
}
vec2 pic(vec2 p, vec2 px) {
  float w = 1.3 / uRes.y;
  vec2 c;
  if (p.y > HZ)
    c = env(vec2(p.x, p.y - HZ), w);
  else {
    c = water(p, px, HZ, FO, .50, .034, .085);
    float t = .5 / max(HZ - p.y, .004);
    vec2 g = vec2(p.x * t * 5.2, t * 5.2);
    float row = floor(g.y);
    g.x += .5 * mod(row, 2.) + .3 * h1(row);
    vec2 f = abs(fract(g) - .5);
    float jn = ss(.40, .495, max(f.x * 1.0, f.y)) * exp(-t * .10);
    float st = h2(floor(g)) * .5 + .5;
    c.x = c.x * mix(1., .55 + .5 * st, .75) * (1. - .55 * jn) + .012;
    c.y *= mix(1., .35 + .9 * st, .8) * (1. - .7 * jn);
    c.y += .16 * exp(-pow((p.x - LAMP.x) / .34, 2.)) * exp(-pow((p.y - HZ + .04) / .17, 2.)) *
           (.4 + .9 * st) * (1. - .6 * jn);
    c.y *= 1.5;
    c.x *= 1.25;
  }
  // the far end of the lane is lost in the rain
  float far = exp(-pow(abs(p.x - .02) / .42, 2.));
  float mist = far * exp(-abs(p.y - HZ) * (p.y > HZ ? 13. : 26.)) * (.6 + .6 * fbm(p * vec2(2., 9.), 4));
  c.x = mix(c.x, .58, .60 * mist);
  c.y *= 1. - .55 * far * exp(-abs(p.y - HZ) * 60.) * step(p.y, HZ);
  // last rain
  vec2 r = p * vec2(52., 3.2) + vec2(p.y * 5., uTime * 31.);
  float rn = step(.86, h2(floor(r))) * ss(.5, .2, abs(fract(r.x) - .5) * 6.) * ss(.0, .5, fract(r.y)) *
             ss(1., .5, fract(r.y));
  c.x += rn * .022;
  c.y += rn * .05 * exp(-length(p - vec2(LAMP.x, LAMP.y + HZ)) * 3.);
  return c;
}
vec3 grade(vec2 c) {
  vec3 k =
      inks(c.x, vec3(.040, .038, .060), vec3(.155, .148, .205), vec3(.415, .400, .470), vec3(.87, .83, .80));
  return k + c.y * vec3(1.08, .76, .38);
}
