import type { Prize } from "../../contract/online";
import { lotteryColors } from "./account-labels";
import { RADIUS, sectorPath, wheelSectorAngles } from "./wheel-geometry";

interface WheelParts {
  prizes: Prize[];
  /** In degrees, clockwise. */
  rotation: number;
  isTurning: boolean;
}

/** A compass card in a graduated ring. What stands under the pointer is what was drawn. */
export function PrizeWheel({ prizes, rotation, isTurning }: WheelParts) {
  const angles = wheelSectorAngles(prizes);
  return (
    <div className="wheel-outer">
      <i className="wheel-pointer" aria-hidden="true" />
      <div className="wheel-spin" data-turning={isTurning || undefined} style={{ rotate: `${rotation}deg` }}>
        <svg viewBox="-50 -50 100 100" aria-hidden="true">
          {prizes.map(({ key }, place) => {
            const fill = lotteryColors[place % lotteryColors.length];
            const path = sectorPath(angles[place] ?? 0, angles[place + 1] ?? 0);
            return path ? <path key={key} fill={fill} d={path} /> : <circle key={key} fill={fill} r={RADIUS} />;
          })}
          <circle className="wheel-rim" r="46.5" />
          <circle className="wheel-rim" r="17" />
          <circle className="wheel-hub" r="12" />
        </svg>
      </div>
    </div>
  );
}
