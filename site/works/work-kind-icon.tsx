import { LineIcon } from "./line-icon";

/** The kinds of works; anything else is the workshop in which they are made. */
const drawings = {
  workshop: "M4 3h16v18H4zM4 8h16M9 8v13M14.5 18v-6M12 14.5 14.5 12 17 14.5",
  novel:
    "M12 5v16M20 18a2 2 0 0 0 2-2V5a2 2 0 0 0-2-2h-4a5 5 0 0 0-4 2 5 5 0 0 0-4-2H4a2 2 0 0 0-2 2v11a2 2 0 0 0 2 2h4a5 5 0 0 1 4 3 5 5 0 0 1 4-3z",
  comic: "M4 3h16v18H4zM4 12h16M12 12v9M6.5 10 10 6.5l2.5 2.5L14 7.5 17.5 10M14.5 16.5h3",
  motion_comic: "M3 4h18v16H3zM7 4v16M17 4v16M10.5 9.5v5l4-2.5z",
};

export const WorkKindIcon = ({ name = "workshop" }: { name?: string }) => (
  <LineIcon
    path={Object.hasOwn(drawings, name) ? drawings[name as keyof typeof drawings] : drawings.workshop}
    size={20}
    strokeWidth={1.6}
    className="l-cosmic-icon"
  />
);
