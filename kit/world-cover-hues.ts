/** Hue in degrees that stands for a shipped cover picture, by the picture's base name. */
export const coverHues: ReadonlyMap<string, number> = new Map([
  ["dunes", 345],
  ["mist-harbor", 210],
  ["observatory", 45],
  ["03be69a4ac46028e11eef7273c7833c24f7f599b0ac4bd639514c0bda12c63dd", 225],
  ["f9954abe01d95873f15689277ac145581d7e3d90f561f2597caaf80df464441f", 315],
]);
