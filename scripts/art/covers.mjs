/**
 * Round pictures of people: a piece of a cover, by its middle and its height, in shares of the cover's.
 *
 * @type {Record<string, { cover: string, piece: [x: number, y: number, height: number] }>}
 */
export const avatars = {
  admin: { cover: "yesterday-radio", piece: [0.37, 0.42, 0.3] },
  xuwanzhou: { cover: "sunset-ferry", piece: [0.5, 0.45, 0.42] },
  nanzhi: { cover: "cat-postmaster", piece: [0.48, 0.6, 0.44] },
  hedu: { cover: "storm-piano", piece: [0.52, 0.42, 0.42] },
  shenyan: { cover: "lamp-mender", piece: [0.55, 0.56, 0.6] },
  linxiaoman: { cover: "count-the-trees", piece: [0.42, 0.5, 0.36] },
  acheng: { cover: "desert-post", piece: [0.55, 0.5, 0.34] },
  luyao: { cover: "three-plots", piece: [0.32, 0.46, 0.34] },
  songjibai: { cover: "unsent-star-map", piece: [0.46, 0.44, 0.42] },
};

/**
 * Covers for the worlds of the browser edition: scenes of the house in other inks, and in another lie of the land.
 *
 * - `scene`: a file of this folder.
 * - `ink`: how far the four inks are turned, in radians, and their strength. Calm ones stay below .75.
 * - `seed`: any number; 0 is the scene as it was composed.
 * - `view`: scale, mirrored when it is negative, and centre. The lamp belongs into the middle.
 * - `isFilm`: it moves, for as long as its water takes to come back to where it was.
 *
 * @typedef {{ scene: string, ink?: number[], seed?: number, view?: number[], isFilm?: boolean }} Cover
 * @type {Record<string, Cover>}
 */
export const covers = {
  "night-rain-lane": { scene: "jacket-nocturne", ink: [0, 0.9], seed: 3, view: [-0.9, 0, 0.05], isFilm: true },
  "sunset-ferry": { scene: "ferry", view: [0.72, -0.02, 0], isFilm: true },
  "reed-crossing": { scene: "jacket-river", ink: [0.6, 0.55], seed: 5, view: [-0.8, -0.05, -0.14], isFilm: true },

  "lamp-mender": { scene: "jacket-nocturne", ink: [2.6, 0.7], seed: 14, view: [0.82, 0.06, 0.1] },
  "row-seven": { scene: "cinema", view: [0.82, 0.04, 0.02] },
  "unsent-star-map": { scene: "dunes", ink: [-2.2, 0.65], seed: 2, view: [0.8, 0, 0] },
  "beach-seven": { scene: "jacket-tide", ink: [0.35, 0.75], seed: 4, view: [-0.85, 0, 0.05] },
  "roof-of-stars": { scene: "rooftop", view: [0.8, 0, -0.1] },
  "moon-tower": { scene: "jacket-city", ink: [2.7, 0.7], seed: 8 },
  "desert-post": { scene: "caravan", view: [0.85, 0.05, 0] },
  "no-eclipse": { scene: "jacket-city", ink: [0.4, 0.75], seed: 21, view: [0.85, 0.05, -0.05] },
  "count-the-trees": { scene: "jacket-orchard", ink: [0.55, 0.75], seed: 15, view: [-1, 0, 0] },
  "umbrella-shop": { scene: "jacket-nocturne", ink: [-1, 0.8], seed: 9, view: [0.85, 0, 0.05] },
  "cat-postmaster": { scene: "windowsill", view: [0.8, 0, -0.08] },
  "yesterday-radio": { scene: "mist-harbor", ink: [2.6, 0.75], seed: 3, view: [-0.9, 0, 0] },
  misprints: { scene: "desk", view: [0.72, 0.04, -0.08] },
  "green-creek": { scene: "observatory", ink: [1.2, 0.5], seed: 5, view: [-0.95, 0, 0] },
  "sword-inn": { scene: "observatory", ink: [2.8, 0.65], seed: 12, view: [0.8, 0.14, 0.08] },
  "second-best": { scene: "jacket-city", ink: [-0.5, 0.75], seed: 3, view: [-0.9, 0, 0] },
  "star-terrace": { scene: "observatory", ink: [-2.6, 0.4], seed: 31 },
  "cloud-ledger": { scene: "jacket-river", ink: [-0.9, 0.8], seed: 8, view: [0.85, 0, -0.1] },
  "three-plots": { scene: "terraces", view: [-0.85, 0, -0.06] },
  "tribulation-desk": { scene: "jacket-river", ink: [2.5, 0.6], seed: 17, view: [0.9, 0, -0.08] },
  "storm-piano": { scene: "jacket-tide", ink: [0.85, 0.55], seed: 7, view: [0.9, 0, 0.04] },
  "dragon-dentist": { scene: "jacket-city", ink: [3, 0.4], seed: 17, view: [-0.8, 0.05, -0.08] },
};
