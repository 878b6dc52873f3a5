/** How much a reader has done on the site makes their level, from 1 to 100. Pages and service must agree on it. */

const HIGHEST = 100;

/** From here on readers write a signature of their own. */
export const SIGNATURE_LEVEL = 11;
/** From here on a refresh by card takes none. */
export const REFRESHES_FREELY = 15;
/** From here on they correct what they have posted. */
export const EDITING_LEVEL = 41;

/** Ten levels are one tier. The first is 0. */
export const tierOfLevel = (level: number): number => Math.floor((Math.max(level, 1) - 1) / 10);

/** How much more experience the levels of a tier bring, in per cent. */
const boosts = [0, 0, 5, 10, 15, 20, 25, 30, 40, 50];

export const boostOfLevel = (level: number): number => boosts[tierOfLevel(level)] ?? 0;

/** The experience that passes one level. It doubles with every tier. */
export const levelExpNeed = (level: number): number => 100 * 2 ** tierOfLevel(level);

/** The experience with which a level begins. */
export function levelExpBefore(level: number): number {
  let sum = 0;
  for (let below = 1; below < level; below++) sum += levelExpNeed(below);
  return sum;
}

export function levelOfExp(total: unknown): number {
  let level = 1;
  let left = Number(total) || 0;
  while (level < HIGHEST && left >= levelExpNeed(level)) left -= levelExpNeed(level++);
  return level;
}
