import { LineIcon } from "./line-icon";

/** Each is one line of the pen; a name that isn't here draws the canvas. */
const drawings = {
  canvas: "M3 3h7v7H3zM14 3h7v7h-7zM3 14h7v7H3zM14 14h7v7h-7z",
  timeline: "M3 5h18M3 12h18M3 19h18M7 3v18M15 7v10",
  assets: "M3 5h7l2 2h9v13H3zM6 21l4-5 3 3 3-2 3 4",
  director: "m12 3 2.5 6.5L21 12l-6.5 2.5L12 21l-2.5-6.5L3 12l6.5-2.5z",
  plus: "M12 4v16M4 12h16",
  back: "m14 5-7 7 7 7",
  play: "m8 4 12 8-12 8z",
  settings: "M4 6h16M4 12h16M4 18h16M9 3v6M15 9v6M8 15v6",
  search: "M17 10a7 7 0 1 1-14 0 7 7 0 0 1 14 0zM15 15l6 6",
  layers: "m12 3 10 5-10 5L2 8zM2 12l10 5 10-5M2 17l10 5 10-5",
  check: "m4 12 5 5L20 6",
};

/** The small signs of the desk and of the workshop's home, in the colour of the text around them. */
export const DeskIcon = ({ name = "canvas" }: { name?: string }) => (
  <LineIcon
    path={Object.hasOwn(drawings, name) ? drawings[name as keyof typeof drawings] : drawings.canvas}
    size={18}
  />
);
