import type { Prize } from "../../contract/online";

/** The wheel's disc has this radius around the middle of the drawing. Angle 0 is at the top, and angles grow clockwise. */
export const RADIUS = 50;

/** Where sectors begin, in degrees, and at the end where the last one ends. */
export function wheelSectorAngles(prizes: Pick<Prize, "probability">[]): number[] {
  const total = prizes.reduce((sum, { probability }) => sum + probability, 0) || 1;
  const angles = [0];
  for (const { probability } of prizes) angles.push((angles.at(-1) ?? 0) + (probability / total) * 360);
  return angles;
}

export function wheelPoint(angle: number): [x: number, y: number] {
  const turned = ((angle - 90) * Math.PI) / 180;
  return [RADIUS * Math.cos(turned), RADIUS * Math.sin(turned)];
}

/** The outline of a sector. One that takes the whole disc has none: its arc would end where it begins. */
export function sectorPath(from: number, to: number): string | undefined {
  if (to - from >= 360) return undefined;
  const point = (angle: number) =>
    wheelPoint(angle)
      .map(one => one.toFixed(3))
      .join(" ");
  return `M0 0L${point(from)}A${RADIUS} ${RADIUS} 0 ${to - from > 180 ? 1 : 0} 1 ${point(to)}z`;
}

const TURNS = 5;

/** How far the wheel has turned once the middle of a sector has come to rest under the pointer. It only turns forwards. */
export function rotationTo(rotation: number, angles: number[], sector: number): number {
  const [from, to] = [angles[sector], angles[sector + 1]];
  if (from === undefined || to === undefined) return rotation;
  const target = 360 - (from + to) / 2;
  return rotation + TURNS * 360 + ((((target - rotation) % 360) + 360) % 360);
}
