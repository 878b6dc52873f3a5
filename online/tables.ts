import { account } from "./account";
import { administration } from "./administration";
import type { Table } from "./call";
import { checkin } from "./checkin";
import { decor } from "./decor";
import { explore } from "./explore";
import { forum } from "./forum";
import { modelKeeping } from "./model-keeping";
import { modelUse } from "./model-use";
import { ownModels } from "./own-models";
import { play } from "./play";
import { profiles } from "./profiles";
import { reports } from "./reports";
import { reviewQueue } from "./review-queue";
import { rooms } from "./rooms";
import { session } from "./session";
import type { Site } from "./site";
import { studio } from "./studio";
import { talk } from "./talk";
import { weekly } from "./weekly";
import { works } from "./works";

/** Everything that pages can ask. */
export const tables: Table<Site>[] = [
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
  weekly,
  reports,
  administration,
  modelKeeping,
  modelUse,
  reviewQueue,
];
