// a postman, a camel and a lantern on the crest of a dune
float crest(float x, int i) {
  if (i == 0) return .10 + .10 * sin(x * 1.1 + 1.0) + .05 * sin(x * 2.7);
  if (i == 1) return -.06 + .13 * sin(x * 1.3 + 2.7) + .02 * sin(x * 4.1 + 1.);
  if (i == 2) return -.30 + .15 * sin(x * 1.05 + .75);
  return -.74 + .20 * sin(x * 1.2 + 3.9);
}
vec2 pic(vec2 p, vec2 px) {
  float w = 1.3 / uRes.y, lamp = 0.;
  float cl = fbm(p * vec2(.7, 3.) + vec2(3., 8.), 6);
  float l = mix(.78, .12, ss(-.05, 1.05, p.y + .18 * (cl - .5)));
  l += stars(p + 4., 30., .045) * ss(.2, .8, p.y);
  vec2 m = p - vec2(-.40, .46);
  l += .14 * exp(-length(m) * 3.4);
  l = mix(l, 1., cover(length(m) - .080, .003));
  for (int i = 0; i < 4; i++) {
    float k = float(i), h = crest(p.x, i), dep = h - p.y, e = .01;
    float tilt = (crest(p.x + e, i) - crest(p.x - e, i)) / (2. * e);
    // the wind has carved a sharp edge that parts light from shade
    float edge = .34 * dep / (.20 + .10 * k) + .10 * sin(dep * 9. + k);
    float lit = ss(-.05, .09, tilt + .22 * sin(p.x * 1.3 + k * 2.) - edge * .5);
    float rip = .5 + .5 * cos((dep * (60. - 8. * k) + 3. * fbm(p * vec2(3., 5.) + k, 3)) * 6.283 / 2.2);
    float v = mix(.30 - .05 * k, .66 - .085 * k, lit) + (.020 + .010 * k) * (rip - .5) + .04 * (fbm(p * vec2(3., 20.), 3) - .5);
    v = mix(v, .76, exp(-k * 1.1) * .72);
    l = mix(l, v, cover(-dep, w));
    lamp *= 1. - cover(-dep, w);
    if (i != 2) continue;
    vec2 c = (p - vec2(.13, crest(.13, 2) + .002)) / 1.25;
    c.y -= c.x * .10;
    float d = length(c * vec2(.66, 1.) - vec2(0, .112)) - .036;
    d = min(d, length((c - vec2(-.022, .150)) * vec2(1., .80)) - .022);
    d = min(d, length((c - vec2(.026, .148)) * vec2(1., .85)) - .019);
    for (int j = 0; j < 4; j++) {
      float x = -.043 + .012 * step(1., mod(float(j), 2.)) + .078 * step(1.5, float(j));
      d = min(d, seg(c, vec2(x, .10), vec2(x + .008 * sin(float(j) * 2.), -.004)) - .0045);
    }
    d = min(d, seg(c, vec2(.050, .118), vec2(.090, .112)) - .0105);
    d = min(d, seg(c, vec2(.090, .112), vec2(.104, .172)) - .0085);
    d = min(d, length((c - vec2(.116, .180)) * vec2(.60, 1.)) - .0095);
    d = min(d, box(c - vec2(-.002, .118), vec2(.020, .030)));
    vec2 f = c - vec2(.178, -.002); // the postman leads, with the lantern
    d = min(d, seg(f, vec2(0, .022), vec2(.003, .082)) - .0135 + .06 * max(f.y - .06, 0.));
    d = min(d, seg(f, vec2(-.006, .03), vec2(-.014, -.004)) - .0045);
    d = min(d, seg(f, vec2(.004, .03), vec2(.016, -.002)) - .0045);
    d = min(d, length(f - vec2(.005, .108)) - .0115);
    d = min(d, max(abs(f.x - .005) - .026 + (f.y - .112) * 1.5, abs(f.y - .119) - .006));
    d = min(d, seg(f, vec2(.004, .080), vec2(.044, .066)) - .0038);
    d = min(d, seg(c, vec2(.122, .172), vec2(.170, .074)) - .0009);
    l = mix(l, .060, cover(d, w));
    vec2 a = f - vec2(.046, .046);
    float r = length(a);
    lamp = 1.1 * exp(-pow(length(a * vec2(1.15, .85)) / .0105, 4.)) + .20 * exp(-r * 14.) + .07 * exp(-r * 4.);
  }
  vec2 g = p - vec2(.42, crest(.42, 2) - .03);
  lamp += .20 * exp(-dot(g * vec2(1., 2.4), g * vec2(1., 2.4)) * 60.) * cover(p.y - crest(p.x, 2), w) * (1. - cover(p.y - crest(p.x, 3), w));
  return vec2(l, lamp);
}
vec3 grade(vec2 c) {
  vec3 k = inks(c.x, vec3(.058, .044, .044), vec3(.250, .170, .140), vec3(.680, .480, .350), vec3(.98, .86, .68));
  return k + c.y * vec3(1.05, .70, .26);
}
