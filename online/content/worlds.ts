import type { WorldContent } from "./world";
import { cultivations } from "./worlds/cultivation";
import { fantasies } from "./worlds/fantasy";
import { healings } from "./worlds/healing";
import { histories } from "./worlds/history";
import { loves } from "./worlds/love";
import { mysteries } from "./worlds/mystery";
import { scienceFiction } from "./worlds/science-fiction";
import { swords } from "./worlds/swords";

export const worlds: WorldContent[] = [
  ...mysteries,
  ...scienceFiction,
  ...histories,
  ...healings,
  ...loves,
  ...swords,
  ...cultivations,
  ...fantasies,
];
