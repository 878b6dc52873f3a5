// a lane after the rain; wet stones mirror the one street lamp
const float HZ = -.40, FO = 1.5;
const vec2 LAMP = vec2(.30, .74);
float tree(vec2 p) {
  float d = 9., s = 1., L = .30;
  for (int i = 0; i < 11; i++) {
    d = min(d, (seg(p, vec2(0), vec2(.015 * sin(float(i) * 3.), L)) - .026 * (1. - .25 * sat(p.y / L))) * s);
    p.y -= L * .97;
    float g = sign(p.x + .001);
    p.x = abs(p.x);
    float a = .42 + .14 * g * sin(float(i) * 2.3 + 1.) + .05 * float(i % 3);
    float c = cos(a), n = sin(a);
    p = mat2(c, n, -n, c) * p;
    p *= 1.33;
    s /= 1.33;
  }
  return d;
}
vec2 env(vec2 q, float w) {
  float cl = fbm(q * vec2(1.1, 1.9) + vec2(7., 1.), 6);
  float l = mix(.56, .17, ss(.05, 1.45, q.y));
  l += .30 * (cl - .5);
  vec2 m = q - vec2(-.62, 1.02);
  float r = length(m);
  float th = ss(.66, .42, cl);
  l += .34 * exp(-r * 2.6) * (.5 + .7 * th) + .72 * cover(r - .135, .003) * (.20 + .80 * th);
  // houses on both sides, gables toward the lane
  float fog = exp(-max(q.y, 0.) * 2.6);
  for (int i = 3; i >= 0; i--) {
    float k = float(i);
    float D = 1. + k * .80;
    for (int s = 0; s < 2; s++) {
      float g = s == 0 ? -1. : 1.;
      float e = g * q.x - (.30 + .88 / D) + .14;
      float a = h1(k * 3. + float(s) * 7.);
      float W = .62 / D, X = e;
      float H = (1.20 + .42 * a) / D + .08;
      float c = X - W * .52;
      float roof = H + (W * .62 - abs(c)) * .82;
      float d = max(-X, q.y - roof);
      d = min(d, max(abs(c - .10 * g / D) - .030 / D, q.y - roof - .10 / D + .0));
      d = min(d, max(abs(q.y - H + .012 / D) - .012 / D, -(X + .045 / D)));
      float m2 = cover(d, w * 1.2);
      float c0 = .055 + .075 * k;
      float pl = .03 * (fbm(vec2(X * 18. * D, q.y * 18. * D), 3) - .5);
      vec2 wn = vec2(X / W * 3.2, q.y * D * 2.6);
      vec2 wf = abs(fract(wn) - .5);
      float wi = cover(max(wf.x - .17, wf.y - .26), .02) * step(0., X) * step(q.y, H - .04 / D);
      c0 += pl - wi * .028;
      c0 = mix(c0, .46, sat(fog * (.16 + .17 * k)));
      l = mix(l, c0, m2);
    }
  }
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
  float b = max(abs(f.x) - .030 - .020 * ss(.19, .02, f.y), abs(f.y - .125) - .082);
  b = min(b, max(abs(abs(f.x - .004) - .014) - .0075, abs(f.y - .025) - .027));
  b = min(b, length(f - vec2(0, .228)) - .0175);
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
  // bare tree, near, left
  float d = tree((p - vec2(-1.20, -1.02)) / 1.45) * 1.45;
  c = mix(c, vec2(.022, 0.), cover(d, w));
  // last rain
  vec2 r = p * vec2(52., 3.2) + vec2(p.y * 5., 0.);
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
