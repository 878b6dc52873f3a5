// the picture behind the stage: the sea at night, an islet, one lamp
const float HZ = .02, FO = 1.5;
const vec2 LAMP = vec2(.93, .062);
vec2 env(vec2 q, float w) {
  float cl = fbm(q * vec2(.7, 2.6) + vec2(5., 2.), 6);
  float l = mix(.46, .16, ss(-.02, .75, q.y + .2 * (cl - .5)));
  l += .07 * (cl - .5);
  vec2 m = q - vec2(.34, 1.25);
  l += .30 * exp(-dot(m, m) * 2.1);
  l += stars(q + 1., 26., .040) * .55 * ss(.25, .8, q.y) * ss(.62, .4, cl);
  float far = .016 + .020 * fbm(vec2(q.x * 3., 4.), 5) * ss(.1, -1., q.x);
  l = mix(l, .30, cover(q.y - far, w * 2.) * .8);
  float x = q.x - .98;
  float is = .062 * exp(-pow(abs(x + .01) / .16, 2.2)) + .030 * exp(-pow(abs(x - .15) / .12, 2.)) +
             .012 * (fbm(vec2(q.x * 30., 1.), 4) - .4) * ss(.34, .2, abs(x - .03));
  float d = q.y - is;
  for (int i = 0; i < 7; i++) {
    float k = float(i);
    vec2 t = q - vec2(.99 + .034 * k, .050 - .0035 * k * k * .5);
    float r = .013 + .008 * h1(k);
    d = min(d, length(t * vec2(.85, 1.)) - r * (.8 + .5 * vn(t * 90. + k)));
  }
  vec2 b = q - LAMP;
  d = min(d, max(abs(b.x) - .017, abs(b.y + .008) - .014));
  d = min(d, max(abs(b.x) * .55 + b.y - .0215, -(b.y - .004)));
  l = mix(l, .085, cover(d, w));
  float r = length(b + vec2(0, .004));
  return vec2(l, .95 * exp(-r * r / .000030) + .05 * exp(-r * 9.) + .03 / (1. + r * r * 2500.));
}
vec2 pic(vec2 p, vec2 px) {
  float w = 1.3 / uRes.y;
  vec2 c = p.y > HZ ? env(vec2(p.x, p.y - HZ), w) : water(p, px, HZ, FO, .75, .16, .075);
  c.x = mix(c.x, .36, .45 * exp(-abs(p.y - HZ) * 46.));
  return c;
}
// One tint throughout: in a picture this dark, colour that changed with the light would show as bands.
vec3 grade(vec2 c) {
  float l = inks(c.x, vec3(.060), vec3(.109), vec3(.255), vec3(.55)).x;
  return l + vec3(-.015, .001, .013) + c.y * vec3(.95, .66, .34);
}
