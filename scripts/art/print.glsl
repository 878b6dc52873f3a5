uniform vec3 uView; // scale, mirrored when it is negative, and centre
void main() {
  vec2 fc = gl_FragCoord.xy + uOff;
  vec3 acc = vec3(0);
  for (float i = 0.; i < uAA; i++)
    for (float j = 0.; j < uAA; j++) {
      vec2 f = fc - .5 + (vec2(i, j) + .5) / uAA;
      vec2 p = (f * 2. - uRes) / uRes.y * vec2(uView.x, abs(uView.x)) + uView.yz;
      acc += clamp(grade(pic(p, f)), 0., 1.6);
    }
  vec3 c = acc / (uAA * uAA);
  c = c / (1. + max(c - .78, 0.) * .55);
  vec2 u = fc / uRes;
  c *= 1. - .30 * pow(length((u - .5) * vec2(1.1, 1.)), 2.4) * 1.6;
  // paper: fibre and grain, stronger in the light
  float g = (h2(fc) + h2(fc * 1.7 + 9.) - 1.) * .020 + (fbm(fc / vec2(3., 2.2), 2) - .5) * .022;
  c += g * (.35 + .9 * dot(c, vec3(.33)));
  oCol = vec4(c, 1);
}
