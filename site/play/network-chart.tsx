import { type CSSProperties, type PointerEvent, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { RelationshipGraph } from "../../contract/play";
import { startOf } from "../../story/plain-text";
import { layoutNetwork, type Network, PERSON, tenth, tieBetween } from "./people-network";

interface Props {
  graph: RelationshipGraph;
  network: Network;
  chosen: string;
  onChoose(id: string): void;
}

const FARTHEST_ZOOM = 16;
/** Of the drawing. */
const LEAST = { width: 400, height: 270 };
/** More people than this would only stand in the way of whoever moves with the keyboard. */
const MOST_STOPS = 32;

/** Everybody at once, as a chart: the nearer the ring, the nearer the person. */
export function NetworkChart({ graph, network, chosen, onChoose }: Props) {
  const { width, height, groups, points } = useMemo(() => layoutNetwork(network), [network]);
  const ties = useMemo(
    () =>
      graph.edges.flatMap(({ source, target, count }) => {
        const [from, to] = [points.get(source), points.get(target)];
        return from && to && from !== to
          ? [{ source, target, count, path: tieBetween(from, to, points.values()) }]
          : [];
      }),
    [graph, points],
  );
  const [zoom, setZoom] = useState(1);
  const box = useRef<HTMLDivElement>(null);
  const drag = usePanning();
  useSteadyCentre(box, zoom);

  // Two people wouldn't be as large as portraits.
  const [spareWidth, spareHeight] = [Math.max(0, LEAST.width - width), Math.max(0, LEAST.height - height)];

  return (
    <>
      <div className="l-zoom" role="group" aria-label="全图缩放">
        <button
          type="button"
          aria-label="缩小关系图"
          data-steps=""
          disabled={zoom === 1}
          onClick={() => setZoom(zoom / 2)}
        >
          −
        </button>
        <span>{zoom}×</span>
        <button
          type="button"
          aria-label="放大关系图"
          data-steps=""
          disabled={zoom === FARTHEST_ZOOM}
          onClick={() => setZoom(zoom * 2)}
        >
          +
        </button>
      </div>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls */}
      <div className="l-chart" ref={box} tabIndex={0} role="region" aria-label="关系全图，可滚动查看" {...drag}>
        <svg
          viewBox={[-spareWidth / 2, -spareHeight / 2, width + spareWidth, height + spareHeight].map(tenth).join(" ")}
          role="group"
          aria-label="完整人物关系网络"
          style={{ inlineSize: `${zoom * 100}%`, blockSize: `${zoom * 100}%` }}
        >
          {groups.map(({ x, y, width, height, centre, radii }) => (
            <svg
              key={`${x} ${y}`}
              x={tenth(x)}
              y={tenth(y)}
              width={tenth(width)}
              height={tenth(height)}
              aria-hidden="true"
            >
              {radii.map(radius => (
                <circle key={radius} className="depth" cx={tenth(centre.x)} cy={tenth(centre.y)} r={tenth(radius)} />
              ))}
            </svg>
          ))}
          {ties.map(({ source, target, count, path }) => (
            <path key={`${source} ${target}`} d={path} style={{ "--ties": count } as CSSProperties} />
          ))}
          {graph.nodes.map(({ id, name, isPlayer }) => {
            const { x, y } = points.get(id) ?? { x: 0, y: 0 };
            return (
              <g
                key={id}
                role="button"
                tabIndex={graph.nodes.length > MOST_STOPS ? undefined : 0}
                aria-label={`聚焦人物：${name}`}
                aria-current={id === chosen || undefined}
                className={isPlayer ? "player" : undefined}
                onClick={() => onChoose(id)}
                onKeyDown={event => {
                  if (event.key !== "Enter" && event.key !== " ") return;
                  event.preventDefault();
                  onChoose(id);
                }}
              >
                <title>{name}</title>
                <circle cx={x} cy={y} r={PERSON} />
                <text x={x} y={tenth(y + 31)}>
                  {startOf(name, /\p{Script=Han}/u.test(name) ? 9 : 18)}
                </text>
              </g>
            );
          })}
        </svg>
      </div>
    </>
  );
}

/** The mouse moves the chart like a sheet on a desk. Fingers and pens do so by themselves. */
function usePanning() {
  const start = useRef<{ x: number; y: number; left: number; top: number } | null>(null);
  return {
    onPointerDown({ button, pointerType, clientX, clientY, currentTarget }: PointerEvent<HTMLDivElement>) {
      if (button !== 0 || pointerType !== "mouse") return;
      start.current = { x: clientX, y: clientY, left: currentTarget.scrollLeft, top: currentTarget.scrollTop };
    },
    onPointerMove({ pointerId, buttons, clientX, clientY, currentTarget }: PointerEvent<HTMLDivElement>) {
      if (!start.current || !buttons) return;
      const { x, y, left, top } = start.current;
      const [right, down] = [clientX - x, clientY - y];
      // Captured, the pointer ends its way on the sheet, and the click there chooses nobody.
      if (!currentTarget.hasPointerCapture(pointerId)) {
        if (Math.abs(right) + Math.abs(down) < 5) return;
        currentTarget.setPointerCapture(pointerId);
      }
      currentTarget.scrollTo(left - right, top - down);
    },
    onPointerUp() {
      start.current = null;
    },
  };
}

/** What stood in the middle stays there when the chart grows or shrinks. */
function useSteadyCentre(box: { current: HTMLDivElement | null }, zoom: number): void {
  const last = useRef(zoom);
  useLayoutEffect(() => {
    const ratio = zoom / last.current;
    last.current = zoom;
    if (!box.current || ratio === 1) return;
    const { scrollLeft, scrollTop, clientWidth, clientHeight } = box.current;
    const grown = (start: number, size: number) => (start + size / 2) * ratio - size / 2;
    box.current.scrollTo(grown(scrollLeft, clientWidth), grown(scrollTop, clientHeight));
  }, [box, zoom]);
}
