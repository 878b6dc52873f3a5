const float HZ = -.10, FO = 1.55;
vec3 sky(vec2 q, float w) { // lightness, lamplight, star light
  float cl = fbm(q * vec2(.9, 1.6) + 5., 6);
  float l = mix(.50, .035, ss(-.02, .86, q.y + .16 * (cl - .5)));
  vec2 d = R * (q - vec2(.1, .5));
  float band = exp(-pow((d.y + .10 * sin(d.x * 2.)) / .26, 2.));
  float dust = fbm(d * vec2(2.2, 4.2) + 2., 6);
  l += band * .13 * ss(.25, .75, dust) * ss(.1, .6, q.y);
  float st = stars(q + 3., 34., .045) * 1.5 + stars(q * 1.0 + 9., 90., .07) * .55 * (.4 + band);
  st *= ss(.04, .55, q.y);
  // the refracting ring: thin bands on one great circle
  vec2 c = q - vec2(-.55, -1.62);
  float r = length(c) - 2.38;
  float a = atan(c.x, c.y);
  float f = exp(-pow(r / .0022, 2.)) * 1.1 + exp(-pow((r + .016) / .0042, 2.)) * .55 +
            exp(-pow((r + .038) / .0075, 2.)) * .30 * (.7 + .6 * vn(vec2(a * 90., 1.))) +
            exp(-pow((r - .011) / .0018, 2.)) * .35 + .10 * exp(-abs(r) * 16.);
  f *= ss(-.55, .35, a) * ss(1.35, .55, a) * .85 + .13;
  f *= ss(.01, .28, q.y);
  l += f * .62;
  // the last train on its causeway
  float lamp = 0.;
  vec2 t = q - vec2(-.02, .082);
  float rail = min(max(abs(q.y - .066) - .0018, 0.), max(abs(fract(q.x * 9.) - .5) / 9. - .0016, q.y - .066));
  l = mix(l, .20, cover(rail, w) * .9);
  float car = 1.;
  for (int i = 0; i < 6; i++) {
    vec2 b = t - vec2(float(i) * .083 - .24, 0);
    car = min(car, box(b, vec2(.0375, .0085)) - .003);
  }
  l = mix(l, .13, cover(car, w));
  float wi = abs(fract(t.x / .0104) - .5);
  lamp += cover(car + .0045, w) * cover(abs(t.y - .0015) - .0032, w) * ss(.42, .28, wi) * 1.15;
  vec2 hd = t - vec2(-.282, -.002);
  float R = length(hd);
  lamp += .9 * exp(-R * R / .00002) + .06 * exp(-R * 14.) +
          .20 * exp(-pow(hd.y / (.004 + .05 * max(-hd.x, 0.)), 2.)) * exp(hd.x * 5.) * step(hd.x, 0.);
  lamp += .035 * exp(-abs(t.y) * 38.) * ss(.34, .2, abs(t.x));
  return vec3(l, lamp, st);
}
float ht(vec2 w) {
  vec2 u = w * .20;
  u += .55 * vec2(vn(u * .9 + 3.), vn(u * .8 + 8.));
  float a = abs(sin(u.x * 1.25 + u.y * .55 + 1.1 * vn(u * .55)));
  float h = pow(1. - a, 1.35) * 1.55;
  float b = abs(sin(u.x * 2.3 - u.y * 1.35 + 2. + 1.7 * vn(u * .8 + 4.)));
  h += pow(1. - b, 1.5) * .52;
  return h * (.35 + .9 * vn(u * .45 + 12.)) + .25 * vn(u * 1.6);
}
vec2 pic(vec2 p, vec2 px) {
  float w = 1.3 / uRes.y;
  vec3 rd = normalize(vec3(p.x, p.y - HZ, FO));
  vec3 ro = vec3(.0, 2.35, 0.);
  float t = .8, hit = 0.;
  for (int i = 0; i < 190; i++) {
    vec3 x = ro + rd * t;
    float d = x.y - ht(x.xz);
    if (d < .0015 * t) {
      hit = 1.;
      break;
    }
    t += max(d * .36, .004 * t);
    if (t > 95.) break;
  }
  vec2 q = vec2(p.x, p.y - HZ);
  vec3 s = sky(max(q, vec2(-9., .0)), w);
  if (hit < .5) return vec2(s.x + s.z, s.y);
  vec3 x = ro + rd * t;
  float e = .004 * t + .006;
  vec3 n = normalize(vec3(ht(x.xz - vec2(e, 0)) - ht(x.xz + vec2(e, 0)), 2. * e,
                          ht(x.xz - vec2(0, e)) - ht(x.xz + vec2(0, e))));
  // wind ripples, fading with distance
  vec2 rw = x.xz;
  float ph = rw.x * 44. + rw.y * 17. + 15. * fbm(rw * .62, 3);
  float rp = cos(ph) * .15 * (.4 + .9 * vn(rw * .7)) * exp(-t * .21);
  n = normalize(n + vec3(rp, 0., rp * .35));
  vec3 L = normalize(vec3(-.86, .34, .36));
  float dif = sat(dot(n, L));
  float sh = 1.;
  float tt = .12;
  for (int i = 0; i < 34; i++) {
    vec3 y = x + vec3(0, .02, 0) + L * tt;
    float d = y.y - ht(y.xz);
    sh = min(sh, sat(.5 + d * 9. / tt * .5));
    tt += .07 + tt * .09;
    if (sh < .01) break;
  }
  float l = .055 + .10 * sat(n.y) + .74 * dif * mix(sh, 1., .05);
  l += (h2(floor(x.xz * 160.)) - .5) * .05 * exp(-t * .12) * dif;
  float fog = 1. - exp(-pow(t / 46., 1.6));
  l = mix(l, .47, fog);
  float lamp =
      .035 * exp(-pow((q.x + .05) / .34, 2.)) * ss(.0, -.10, q.y + .02) * ss(-.30, -.02, q.y) * sat(n.y);
  return vec2(l * .98, lamp);
}
vec3 grade(vec2 c) {
  vec3 k = inks(c.x, vec3(.045, .032, .052), vec3(.205, .130, .175), vec3(.600, .385, .395),
                vec3(.965, .790, .705));
  return k + c.y * vec3(1.1, .78, .36);
}
