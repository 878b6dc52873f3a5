// roofs of an old capital at dusk, one window awake
const float RIDGE = .47; // share of the roof's width
const vec2 AWAKE = vec2(.16, -.235);
// the outline of a slope, 0 at the eaves and 1 at the ridge: hollow, as tiles lie
float slope(float t) { return mix(RIDGE, 1., pow(1. - sat(t), 1.75)); }
float hip(vec2 p, float W, float H) {
  float x = abs(p.x), u = x / W;
  float d = max((x - W * slope(p.y / H)) * .55, max(p.y - H, W * .13 * pow(u, 5.) - p.y));
  float R = W * RIDGE;
  float lift = .15 * H * pow(sat(x / R), 9.);
  return min(d, max(x - R * 1.02, abs(p.y - H - lift) - .028 * H));
}
// the gate tower: its masonry with the halls' walls, and the two roofs
vec2 tower(vec2 t) {
  float wall = max(abs(t.x) - .315 + .16 * t.y, t.y - .015);
  wall = min(wall, max(abs(t.x) - .300, abs(t.y - .022) - .012 * step(.35, fract(t.x * 26.))));
  wall = min(wall, max(abs(t.x) - .205, abs(t.y - .055) - .055));
  wall = min(wall, max(abs(t.x) - .150, abs(t.y - .180) - .045));
  return vec2(wall, min(hip(t - vec2(0, .100), .295, .085), hip(t - vec2(0, .222), .232, .125)));
}
vec2 pic(vec2 p, vec2 px) {
  float w = 1.3 / uRes.y;
  float cl = fbm(p * vec2(.7, 3.4) + vec2(1., 3.), 6);
  float l = mix(.93, .20, ss(.04, 1.12, p.y + .36 * (cl - .5)));
  l += .20 * ss(.50, .74, cl) * ss(.05, .4, p.y) * ss(1.1, .5, p.y);
  vec2 s = p - vec2(-.30, .27);
  l += .24 * exp(-length(s * vec2(.8, 1.2)) * 2.2);
  float lamp = 0.;
  // far hills, then the gate tower in the haze
  float fh = .15 + .16 * fbm(vec2(p.x * 1.3 + 4., 2.), 5);
  l = mix(l, .74, cover(p.y - fh, w * 2.) * .7);
  vec2 t = p - vec2(.46, .155);
  vec2 tw = tower(t);
  float haze = exp(-max(p.y - .04, 0.) * 8.) * .85;
  l = mix(l, mix(.52 - .06 * step(.42, abs(fract(t.x * 22.) - .5)) * step(.03, t.y), .78, haze), cover(tw.x, w));
  l = mix(l, mix(.40 + .016 * cos(t.x * 420.), .78, haze), cover(tw.y, w));
  float y0 = .125, H0 = 0.;
  for (int i = 0; i < 10; i++) {
    float k = float(i), S = .165 * pow(1.215, k), H = S * .300;
    y0 -= H + .10 * H0;
    H0 = H;
    float mist = exp(-k * .36);
    // lanes and courtyards lie in the haze between the rows
    float lane = .30 - .020 * k + .05 * (fbm(p * vec2(7., 22.) + k, 3) - .5);
    l = mix(l, mix(lane, .76, .25 + .68 * mist), ss(y0 + .30 * H, y0 - .45 * H, p.y));
    lamp *= 1. - ss(y0 + .30 * H, y0 - .45 * H, p.y);
    for (int o = -1; o <= 1; o++) {
      float sh = h1(k * 3.7 + 1.) * .9;
      float id = floor(p.x / S + sh) + float(o);
      float r = h1(id * 2.3 + k * 7.1 + 2.), r2 = h1(id * 5.9 + k * 3.3 + 1.);
      float X = (id + .5 - sh + .20 * (r - .5)) * S;
      float Y = y0 + (r - .5) * .62 * H, W = S * (.54 + .12 * r2);
      bool awake = i == 4 && abs(X - AWAKE.x) < .5 * S;
      if (awake) X = AWAKE.x, Y = y0 + .55 * H, W = S * .60, r = .5;
      if (abs(X - AWAKE.x) < (i == 5 ? .60 : i == 3 ? .45 : 0.) * S) continue;
      vec2 c = p - vec2(X, Y);
      if (abs(c.x) > 1.1 * W || c.y > 1.5 * H || c.y < -1.6 * H) continue;
      float G = H * (.86 + .34 * r), ro = hip(c, W, G);
      // the wall: a deep shadow under the eaves, columns and paper windows
      float wa = max(abs(c.x) - W * .80, max(c.y - .10 * G, -c.y - 1.1 * G));
      float cx = c.x / W * 4.5;
      float col = ss(.40, .46, abs(fract(cx) - .5));
      float pane = step(-G * .66, c.y) * step(c.y, -G * .14) * (1. - col);
      float lat = .6 * ss(.28, .5, abs(fract(cx * 4.) - .5)) + .6 * ss(.28, .5, abs(fract(c.y / G * 7.) - .5));
      float wl = .215 - .012 * k + pane * (.05 - .05 * lat) - col * .04 - .13 * ss(-G * .42, -.02 * G, c.y);
      wl = mix(wl, .76, mist * .78 * ss(.1 * G, -.9 * G, c.y) + .30 * mist);
      float mw = cover(wa, w) * ss(-1.1 * G, -.7 * G, c.y);
      l = mix(l, wl, mw);
      lamp *= 1. - mw;
      if (awake) {
        float wn = pane * step(abs(floor(cx) - .0), .5) * mw;
        lamp += wn * (1.15 - .70 * sat(lat)) + .10 * exp(-length((c + vec2(-W * .11, G * .40)) * vec2(1., 1.5)) * 11.);
      }
      // tiles run down the slope and meet at the ridge, which takes the last light
      float edge = W * .13 * pow(abs(c.x / W), 5.), q = sat(c.y / G), u = c.x / (W * slope(q));
      float tile = .5 + .5 * cos(u * 6.283 * 11.), row = .5 + .5 * cos((c.y - edge * (1. - q)) / G * 6.283 * 12.);
      float v = .140 + .24 * pow(q, 1.25) + (.105 * (tile - .45) + .025 * (row - .5) * tile) * (1. - .85 * mist) - .008 * k;
      v += .045 * (fbm(vec2(u * 7. + id * 3., q * 3. + k), 4) - .5);
      v += .17 * ss(.93, .985, c.y / G) + .10 * ss(.075, .02, (c.y - edge) / G) * tile;
      v += .05 * ss(.9, -.9, c.x / W);
      v = mix(v, .76, mist * .72);
      float mr = cover(ro, w);
      l = mix(l, v, mr);
      lamp *= 1. - mr;
    }
    // evening mist and the smoke of supper over the row
    l = mix(l, .82, .46 * mist * ss(.40, .76, fbm(p * vec2(1.5, 6.) + k * 4., 4)) * ss(y0 + 1.6 * H, y0 - .4 * H, p.y));
  }
  // lamplight in the courtyard
  vec2 g = (p - AWAKE - vec2(.01, -.085)) * vec2(1., 2.1);
  lamp += .16 * exp(-dot(g, g) * 60.) * ss(.03, -.02, p.y - AWAKE.y);
  for (int i = 0; i < 5; i++) { // swallows
    float k = float(i);
    vec2 b = (p - vec2(.02 + .075 * k - .02 * k * k, .60 + .045 * sin(k * 2.))) / (.019 - .0015 * k);
    float f = abs(b.y - .5 * sqrt(abs(b.x) + .0001) + .35 * b.x * b.x) - .07 * (1. - abs(b.x));
    l = mix(l, .24, cover(max(f, abs(b.x) - 1.), .06) * .8);
  }
  return vec2(l, lamp);
}
vec3 grade(vec2 c) {
  vec3 k = inks(c.x, vec3(.068, .052, .046), vec3(.235, .180, .145), vec3(.600, .460, .340),
                vec3(.975, .840, .650));
  return k + c.y * vec3(1.1, .66, .22);
}
