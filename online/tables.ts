import { account } from "./account";
import { checkin } from "./checkin";
import { decor } from "./decor";
import { explore } from "./explore";
import { forum } from "./forum";
import { ownModels } from "./own-models";
import { play } from "./play";
import { profiles } from "./profiles";
import { rooms } from "./rooms";
import type { Table } from "./service";
import { session } from "./session";
import { studio } from "./studio";
import { talk } from "./talk";
import { works } from "./works";

/** Everything that pages can ask. */
export const tables: Table[] = [
  session,
  explore,
  account,
  decor,
  checkin,
  ownModels,
  profiles,
  rooms,
  forum,
  play,
  talk,
  studio,
  works,
];
