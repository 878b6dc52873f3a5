/**
 * The pages of the browser edition's comics, and the scenes of its motion comics. Each panel is a scene of the house, see
 * `covers.mjs`, with its box on the page: left, top, width and height.
 *
 * @typedef {import("./covers.mjs").Cover & { box: [number, number, number, number] }} Panel
 */

const PAGE = /** @type {const} */ ([1000, 1424]);
/**
 * Nine to sixteen, the same shape as the 360 by 640 film: moveOver stretches each picture to the
 * film's width and height whatever its own proportions, so another ratio here would distort it.
 * The one panel of a screen fills it whole, its box being [0, 0, 576, 1024], and drawComics first
 * draws that at 806 by 1434 before reducing it.
 */
const SCREEN = /** @type {const} */ ([576, 1024]);

/** @param {Panel[]} panels */
const page = (...panels) => ({ size: PAGE, panels });
/** @param {import("./covers.mjs").Cover} scene */
const screen = scene => ({
  size: SCREEN,
  panels: [{ ...scene, box: /** @type {Panel["box"]} */ ([0, 0, ...SCREEN]) }],
});

/**
 * Shared starting points for panels. They are spread first, so that a key written after the spread
 * wins; put before it, a panel's own seed or ink would be lost wherever the base has one too. This
 * one has no seed, so draw takes 0 unless the panel names another.
 */
const night = { scene: "mist-harbor", ink: [0, 0.9] };
/**
 * Its seed goes along into each panel that names none: the three of "ward-cat-1" share seed 8 and
 * differ only in view and box, while "ward-cat-2" puts 21 in its place and one panel of
 * "ward-cat-3" puts 3.
 */
const ward = { scene: "jacket-city", ink: [2.7, 0.55], seed: 8 };
/**
 * A change here reaches the "surveyor" pages and also "ebb-4", which the film takes from its
 * finished WebP file, so that picture has to be drawn again before the film. "no-doors-4" uses the
 * same scene with its own ink and stays as it is.
 */
const sea = { scene: "jacket-tide", ink: [0.1, 0.8] };
/**
 * Without an ink, draw falls back to [0, 1], unturned and at full strength, as in "window-post-1";
 * the panels in "ward-cat-2" and "window-post-2" bring their own.
 */
const window = { scene: "windowsill" };

/** @type {Record<string, { size: readonly [number, number], panels: Panel[] }>} */
export const comics = {
  "no-doors-3": page(
    { ...night, view: [0.42, 0.62, 0.22], box: [0, 0, 492, 700] },
    { ...night, view: [0.5, -0.3, -0.36], box: [508, 0, 492, 342] },
    { ...night, view: [-0.34, -0.1, -0.42], box: [508, 358, 492, 342] },
    { ...night, seed: 3, view: [0.9, 0, 0], box: [0, 716, 1000, 708] },
  ),
  "no-doors-4": page(
    { scene: "jacket-tide", ink: [0.1, 0.6], view: [0.9, 0, 0.05], box: [0, 0, 1000, 620] },
    { ...night, view: [0.3, 0.62, 0.34], box: [0, 636, 1000, 372] },
    { scene: "jacket-river", ink: [2.6, 0.5], seed: 5, view: [0.6, -0.1, -0.1], box: [0, 1024, 1000, 400] },
  ),

  "ward-cat-1": page(
    { ...ward, view: [0.9, 0, 0], box: [0, 0, 1000, 640] },
    { ...ward, view: [0.34, 0.05, -0.1], box: [0, 656, 492, 768] },
    { ...ward, view: [-0.42, 0.3, -0.5], box: [508, 656, 492, 768] },
  ),
  "ward-cat-2": page(
    { ...window, ink: [2.7, 0.5], view: [0.6, 0, -0.12], box: [0, 0, 1000, 760] },
    { scene: "jacket-nocturne", ink: [2.7, 0.6], seed: 3, view: [0.5, 0, -0.1], box: [0, 776, 492, 648] },
    { ...ward, seed: 21, view: [0.5, -0.3, 0.2], box: [508, 776, 492, 648] },
  ),
  "ward-cat-3": page(
    { scene: "rooftop", ink: [0, 0.6], view: [0.7, 0, -0.1], box: [0, 0, 1000, 560] },
    { ...ward, seed: 3, view: [-0.7, 0, -0.2], box: [0, 576, 1000, 400] },
    { ...ward, view: [0.2, 0.04, -0.12], box: [0, 992, 1000, 432] },
  ),

  "surveyor-1": page(
    { ...sea, view: [1, 0, 0], box: [0, 0, 1000, 900] },
    { ...sea, seed: 4, view: [0.4, 0.1, -0.3], box: [0, 916, 1000, 508] },
  ),
  "surveyor-2": page(
    { ...sea, seed: 7, view: [0.5, 0.05, 0], box: [0, 0, 492, 1424] },
    { scene: "desk", ink: [0.1, 0.8], view: [0.45, 0.05, -0.3], box: [508, 0, 492, 704] },
    { ...sea, seed: 9, view: [-0.6, 0, 0.2], box: [508, 720, 492, 704] },
  ),
  "surveyor-3": page({ ...sea, seed: 12, view: [0.8, 0, 0.1], box: [0, 0, 1000, 1424] }),

  "window-post-1": page(
    { ...window, view: [0.8, 0, -0.08], box: [0, 0, 1000, 700] },
    { scene: "ferry", view: [0.6, 0, 0], box: [0, 716, 492, 708] },
    { scene: "terraces", view: [0.6, -0.2, -0.1], box: [508, 716, 492, 708] },
  ),
  "window-post-2": page(
    { scene: "caravan", view: [0.7, 0.05, 0], box: [0, 0, 1000, 560] },
    { scene: "jacket-orchard", ink: [0.55, 0.75], seed: 15, view: [0.6, 0, -0.1], box: [0, 576, 1000, 400] },
    { ...window, ink: [0.6, 0.8], view: [0.3, -0.04, -0.28], box: [0, 992, 1000, 432] },
  ),

  "ebb-1": screen({ ...night, view: [0.8, 0.3, 0.05] }),
  "ebb-2": screen({ scene: "jacket-river", ink: [0, 0.6], view: [0.7, 0, -0.1] }),
  "ebb-3": screen({ ...night, view: [0.4, -0.28, -0.3] }),
  "ebb-4": screen({ ...sea, view: [0.8, 0, 0.05] }),
  "ebb-5": screen({ scene: "ferry", ink: [0, 0.8], view: [0.75, 0, 0] }),

  "last-lamp-1": screen({ scene: "jacket-nocturne", seed: 3, view: [0.8, 0.05, 0.05] }),
  "last-lamp-2": screen({ scene: "jacket-nocturne", ink: [2.6, 0.7], seed: 14, view: [0.55, 0.1, 0] }),
  "last-lamp-3": screen({ scene: "jacket-city", ink: [-0.5, 0.6], seed: 3, view: [0.7, 0.05, -0.1] }),
  "last-lamp-4": screen({ scene: "rooftop", view: [0.7, 0, -0.1] }),
  "last-lamp-5": screen({ scene: "jacket-nocturne", seed: 9, view: [0.4, 0.16, 0.2] }),

  "sand-1": screen({ scene: "dunes", view: [0.8, 0, 0] }),
};

/** A film that moves over these scenes, each for as many seconds. */
export const storyFilm = {
  name: "ebb",
  scenes: ["ebb-1", "ebb-2", "ebb-3", "ebb-4", "ebb-5"],
  seconds: 4,
};
