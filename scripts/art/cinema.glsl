// an old picture house from the last row: the beam falls on a seat that has folded down
const vec2 SEAT = vec2(.11, -.36);
float chair(vec2 c, float S) { // the back of a seat, rounded at its shoulders
  vec2 d = abs(c - vec2(0, -.10 * S)) - vec2(.36, .46) * S;
  return length(max(d + .12 * S, 0.)) + min(max(d.x, d.y) + .12 * S, 0.) - .12 * S;
}
vec2 pic(vec2 p, vec2 px) {
  float w = 1.3 / uRes.y, lamp = 0.;
  float l = .17 - .05 * p.y + .05 * (fbm(p * vec2(2., 3.), 4) - .5);
  // panelled walls run towards the screen
  float a = abs(p.x) - .62 - .45 * abs(p.y - .22);
  l += ss(0., .02, a) * (.035 + .05 * ss(.43, .5, abs(fract(log(abs(p.x)) * 6.) - .5)));
  // the stage, its curtains, the screen
  vec2 s = p - vec2(0, .30);
  float cu = abs(abs(s.x) - .60) - .075;
  l = mix(l, .23 + .10 * cos(s.x * 210.) * (.6 + .4 * sin(s.x * 47.)), cover(max(cu, abs(s.y) - .39), w));
  l = mix(l, .20 + .05 * cos(s.x * 160.), cover(max(abs(s.x) - .68, abs(s.y - .37) - .045 - .012 * cos(s.x * 42.)), w));
  float scr = max(abs(s.x) - .52, abs(s.y) - .315);
  float pic0 = .82 - .25 * length(s * vec2(.9, 1.2)) + .10 * (fbm(s * vec2(2.4, 3.) + 4., 5) - .5);
  // on it, this very house, seen from the front: people who wave
  for (int j = 0; j < 3; j++)
    for (int i = 0; i < 13; i++) {
      float J = float(j), k = float(i), r = h1(k * 2.3 + J * 9.);
      vec2 c = s - vec2((k - 6.) * (.066 + .008 * J) + .012 * (r - .5), -.075 - .085 * J + .016 * r);
      float S = .020 + .004 * J, d = length(c * vec2(1.12, 1.)) - S;
      d = min(d, length((c + vec2(0, 2.35 * S)) * vec2(.62, .82)) - 1.02 * S);
      if (h1(k * 5.1 + J * 3.) > .55) d = min(d, seg(c, vec2(1.4 * S, -1.9 * S), vec2(1.7 * S, .2 * S + .9 * S * r)) - .26 * S);
      pic0 = mix(pic0, .58 - .075 * J, cover(d, w * 2.2));
    }
  l = mix(l, pic0, cover(scr, w * 1.5));
  l += .10 * exp(-max(scr, 0.) * 5.) * step(0., scr);
  // rows of seats, rising towards us
  float S = .082, y = -.10;
  for (int i = 0; i < 8; i++) {
    float k = float(i);
    float o = .5 * mod(k, 2.), id = floor(p.x / S + o), X = (id + .5 - o) * S;
    vec2 c = p - vec2(X, y);
    bool folded = i == 4 && abs(X - SEAT.x) < .5 * S;
    float d = chair(c + vec2(0, folded ? .34 * S : 0.), S);
    float rim = ss(.060 * S, 0., abs(d + .03 * S)) * ss(-.05 * S, .35 * S, c.y);
    float v = .135 - .011 * k + .32 * rim * exp(-k * .16) * exp(-abs(p.x) * .9);
    float m = max(cover(d, w), ss(y - .42 * S, y - .50 * S, p.y));
    l = mix(l, mix(.055, v, cover(d, w)), m);
    lamp *= 1. - m;
    if (folded) lamp += .80 * cover(d, w) * (.30 + rim) + .20 * exp(-length(c * vec2(.8, 1.3)) * 9.);
    y -= S * .72;
    S *= 1.17;
  }
  // the projector's beam, full of dust
  vec2 from = vec2(.86, 1.20), to = SEAT + vec2(0, .05), dir = normalize(to - from), q = p - from;
  float t = dot(q, dir), across = dot(q, vec2(-dir.y, dir.x));
  float beam = exp(-pow(across / (.010 + .040 * t), 2.)) * step(0., t) * ss(1.80, 1.62, t);
  lamp += beam * (.05 + .13 * fbm(p * vec2(5., 7.) + 3., 5)) * ss(-.2, 1.2, t) + beam * .4 * stars(p + 2., 26., .04);
  return vec2(l, lamp);
}
vec3 grade(vec2 c) {
  vec3 k = inks(c.x, vec3(.052, .034, .040), vec3(.230, .110, .105), vec3(.520, .390, .345), vec3(.93, .86, .76));
  return k + c.y * vec3(1.0, .74, .40);
}
