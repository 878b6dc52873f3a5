// a town without current: people on a roof, one candle, and the whole sky
vec2 pic(vec2 p, vec2 px) {
  float w = 1.3 / uRes.y, lamp = 0.;
  vec2 q = mat2(.80, -.60, .60, .80) * (p - vec2(.15, .35));
  float wide = exp(-pow(q.y / .40, 2.)), cloud = fbm(q * vec2(2.6, 5.) + 8., 7);
  float l = mix(.36, .10, ss(-.35, 1.0, p.y));
  l += .24 * wide * (cloud - .18) + .34 * exp(-pow((q.y + .10 * (cloud - .5)) / .15, 2.)) * ss(.28, .85, cloud);
  l -= .22 * ss(.52, .80, ridged(q * vec2(1.2, 3.6) + vec2(2.6, 7.1), 6)) * exp(-pow((q.y - .02) / .14, 2.));
  float st = stars(p + 3., 22., .040) * 1.5 + stars(p + 9., 60., .055) * (.25 + 1.2 * wide);
  l += st * ss(-.40, .1, p.y);
  // the dark town, one row of houses behind another
  for (int i = 0; i < 3; i++) {
    float k = float(i), n = 8.5 - 2. * k, x = p.x * n + k * 5.3, id = floor(x), f = fract(x);
    float r = h1(id * 3.1 + k * 13.), top = -.30 - .13 * k + .26 * r * r + .02 * step(.7, f) * step(.5, h1(id + 4.));
    float d = p.y - top;
    d = min(d, max(abs(f - .3 - .3 * r) / n - .0016, p.y - top - .07 * h1(id * 7. + k)));
    float win = step(.30, fract(x * 5.)) * step(.42, fract((p.y - top) * 26.));
    l = mix(l, mix(.205 - .040 * k, .30, exp(-(p.y + .75) * 5.) * .5) - .022 * win, cover(d, w));
  }
  // our roof with its parapet, water tank and aerial
  float d = p.y + .635 + .012 * step(.5, fract(p.x * 6.5)) * step(p.y, -.64);
  vec2 t = p - vec2(-.83, -.42);
  d = min(d, max(abs(t.x) - .145, abs(t.y) - .105));
  d = min(d, max(abs(t.x) - .155 + .9 * max(t.y - .105, 0.) * 3., abs(t.y - .122) - .018));
  d = min(d, max(abs(abs(t.x) - .11) - .009, abs(t.y + .15) - .08));
  vec2 e = p - vec2(.86, -.64);
  d = min(d, seg(e, vec2(0), vec2(0, .46)) - .0035);
  for (int i = 0; i < 4; i++) d = min(d, seg(e, vec2(-.10 + .014 * float(i), .44 - .045 * float(i)), vec2(.10 - .014 * float(i), .44 - .045 * float(i))) - .0026);
  // seven people in a row, some leaning towards each other
  for (int i = 0; i < 7; i++) {
    float k = float(i), r = h1(k * 3.7 + 2.), S = .052 + .010 * r;
    vec2 c = p - vec2((k - 3.) * .145 + .035 * (r - .5) + .03, -.575);
    c.x -= (c.y + .05) * .22 * (h1(k + 9.) - .5);
    float b = length((c - vec2(0, .020)) * vec2(1., .70)) - S;
    b = min(b, length(c - vec2(0, .112 + .012 * r)) - S * .56);
    b = min(b, max(abs(c.x) - S * 1.25, abs(c.y + .045) - .028));
    d = min(d, b);
  }
  float m = cover(d, w);
  l = mix(l, .040, m);
  // the candle stands between two of them
  vec2 c = p - vec2(.105, -.545);
  float r = length(c);
  lamp = (1. - m) * (1.1 * exp(-pow(length((c - vec2(0, .010)) * vec2(1.6, .75)) / .0115, 3.)) + .06 * exp(-r * 5.)) + .30 * exp(-r * 9.) * (.45 + .55 * (1. - m));
  lamp += .30 * m * ss(.010, .0, -d) * exp(-r * 7.);
  return vec2(l, lamp);
}
vec3 grade(vec2 c) {
  vec3 k = inks(c.x, vec3(.030, .036, .062), vec3(.120, .150, .235), vec3(.400, .460, .560), vec3(.93, .92, .86));
  return k + c.y * vec3(1.08, .70, .28);
}
