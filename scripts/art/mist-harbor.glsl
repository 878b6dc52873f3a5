const float HZ = -.23, FO = 1.7;
const vec2 LAMP = vec2(.30, .405);
// x = lightness, y = lamplight; q.y is the height above the horizon
vec2 env(vec2 q, float w) {
  float fog = fbm(q * vec2(1.1, 3.2) + vec2(3., 0.), 5);
  float l = mix(.70, .17, ss(-.05, 1.2, q.y + .24 * (fog - .5)));
  l += .10 * (fbm(q * vec2(.8, 2.4) + 9., 6) - .5);
  vec2 e = q - LAMP;
  float r = length(e);
  // far headlands
  for (int i = 0; i < 3; i++) {
    float k = float(i);
    float h = .05 +
              .20 * fbm(vec2(q.x * (1.1 + k * .5) + k * 7.3 + 2., k), 6) * ss(.55 - k * .25, -1.25, q.x) +
              .012 * fbm(vec2(q.x * 26., k), 3) - .05 * k;
    float m = cover(q.y - h, w * 1.6);
    l = mix(l, mix(.50 - .085 * k, .57, exp(-max(q.y, 0.) * (13. - 2. * k))), m * .9);
  }
  // the town on the quay, roofs in rows
  for (int j = 0; j < 2; j++) {
    float k = float(j), n = 15. + k * -3.;
    float x = q.x * n + k * 3.7, i = floor(x), f = fract(x) - .5;
    float a = h1(i + k * 17.), b = h1(i * 1.7 + 4. + k);
    float hh = (.055 + .085 * a) * ss(.0 - .15 * k, -.55, (i + .5 - k * 3.7) / n) * (1. + .35 * k);
    float roof = hh + (.5 - abs(f)) * (.045 + .03 * b);
    float d = q.y - roof;
    d = min(d, max(abs(f - .22) - .045, q.y - roof - .035 * step(.5, b)));
    float m = cover(d, w * 1.4) * step(.012, hh);
    l = mix(l, mix(.25 - .09 * k, .55, exp(-max(q.y, 0.) * (24. + 6. * k))), m);
  }
  // breakwater and lighthouse
  float bw = .020 + .012 * fbm(vec2(q.x * 19., 2.), 3) + .02 * ss(.13, .43, q.x);
  bw *= ss(-.07, .03, q.x);
  float m = cover(q.y - bw, w);
  float hw = mix(.029, .0165, sat(q.y / .37));
  float t = max(abs(e.x) - hw, e.y + .030);
  t = min(t, box(e - vec2(0, -.030), vec2(.026, .0045)));
  t = min(t, box(e - vec2(0, .027), vec2(.019 - .25 * max(e.y - .024, 0.), .004)));
  t = min(t, max(abs(e.x) - .016 + max(e.y - .03, 0.) * .75, abs(e.y - .042) - .014));
  t = min(t, max(min(abs(e.x + .0145), abs(e.x - .0145)) - .0012, abs(e.y) - .027));
  t = min(t, seg(e, vec2(0, .05), vec2(0, .078)) - .0012);
  t = min(t, max(box(q - vec2(LAMP.x + .085, .045), vec2(.05, .035)),
                 q.y - .082 + abs(q.x - LAMP.x - .085) * .55));
  m = max(m, cover(t, w));
  l = mix(l, mix(.085, .42, exp(-max(q.y, 0.) * 22.)), m);
  // fog in the air before everything
  float veil = ss(.42, .78, fbm(q * vec2(1.3, 5.) + vec2(1.4, 2.), 5)) * exp(-max(q.y, 0.) * 4.2);
  l = mix(l, .60, veil * .62);
  // lamp: core, halo, two beams made of fog
  float lamp = .95 * exp(-r * r / .00013) + .16 * exp(-r * r / .0016) + .085 / (1. + r * r * 900.) +
               .16 * exp(-r * 3.4) * (.7 + .6 * fog);
  float ang = atan(e.y, -e.x), bm = exp(-pow((ang - .085) / .060, 2.)) * step(e.x, 0.) +
                                    .6 * exp(-pow((atan(e.y, e.x) + .05) / .06, 2.)) * step(0., e.x);
  lamp += bm * exp(-r * 1.25) * .34 * (.35 + 1.1 * fbm(q * vec2(2.5, 6.) + 4., 4)) * ss(.0, .05, r);
  return vec2(l, lamp);
}
float boat(vec2 b) { // the ferryman, standing, with his oar
  float hull = max(b.y - .012 - .95 * b.x * b.x * 1.3, -(b.y + .018 - .32 * b.x * b.x));
  hull = max(hull, abs(b.x) - .128);
  float d = hull;
  vec2 m = b - vec2(.052, 0);
  d = min(d, seg(m, vec2(0, .02), vec2(.002, .066)) - .0115 + .06 * max(m.y - .05, 0.));
  d = min(d, length(m - vec2(.001, .084)) - .0098);
  d = min(d, max(abs(m.x - .001) - .025 + (m.y - .087) * 1.5, abs(m.y - .094) - .007));
  d = min(d, seg(b, vec2(.030, .072), vec2(.125, -.030)) - .0018);
  d = min(d, seg(b, vec2(.05, .06), vec2(.034, .066)) - .0045);
  d = min(d, max(abs(b.x + .045) - .035, abs(b.y - .012 - .012) - .014 + 3. * pow(b.x + .045, 2.)));
  return d;
}
vec2 pic(vec2 p, vec2 px) {
  float w = 1.4 / uRes.y;
  vec2 c;
  if (p.y > HZ)
    c = env(vec2(p.x, p.y - HZ), w);
  else
    c = water(p, px, HZ, FO, .62, .105, .055);
  float y = HZ - p.y; // near fog on the water line
  c.x = mix(c.x, .56, exp(-abs(y) * 34.) * .55 * ss(.2, .7, fbm(p * vec2(2., 9.) + 3., 4) + .12));
  vec2 b = (p - vec2(-.33, -.46)) / 1.16;
  float rip = (fbm(vec2(p.x * 9., p.y * 70.), 3) - .5) * .035;
  vec2 rb = vec2(b.x + rip, -b.y - .030);
  float sh = cover(boat(rb), .010) * step(b.y, -.004) * ss(-.16, -.01, b.y);
  c.x = mix(c.x, .035, sh * .72);
  c.y *= 1. - sh * .8;
  float bm = cover(boat(b), w * .9);
  c = mix(c, vec2(.030, 0.), bm);
  // rim of lamplight on boat side facing the lamp
  // mooring posts, near
  float d = 1.;
  for (int i = 0; i < 4; i++) {
    float k = float(i);
    vec2 q = p - vec2(-1.22 + k * .118 + .02 * h1(k), -1.);
    float top = .50 - .085 * k + .05 * h1(k + 3.);
    d = min(d,
            max(abs(q.x + .02 * q.y * (h1(k + 9.) - .5)) - .0235 - .004 * vn(vec2(q.y * 40., k)), q.y - top));
  }
  d = min(d, seg(p, vec2(-1.3, -.66), vec2(-.87, -.80)) - .008);
  c = mix(c, vec2(.012, 0.), cover(d, w));
  return c;
}
vec3 grade(vec2 c) {
  vec3 k = inks(c.x, vec3(.028, .042, .058), vec3(.125, .185, .232), vec3(.345, .445, .500),
                vec3(.70, .755, .765));
  return k + c.y * vec3(1.05, .73, .39) + c.y * c.y * vec3(.35, .32, .26);
}
