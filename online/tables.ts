import { account } from "./account/account";
import { checkin } from "./account/checkin";
import { decor } from "./account/decor";
import { ownModels } from "./account/own-models";
import { profiles } from "./account/profiles";
import { session } from "./account/session";
import { forum } from "./community/forum";
import { rooms } from "./community/rooms";
import { administration } from "./console/administration";
import { modelKeeping } from "./console/model-keeping";
import { modelUse } from "./console/model-use";
import { reports } from "./console/reports";
import { reviewQueue } from "./console/review-queue";
import { explore } from "./explore/explore";
import { weekly } from "./explore/weekly";
import { play } from "./play/play";
import { studio } from "./play/studio";
import { talk } from "./play/talk";
import type { Table } from "./requests/call";
import type { Site } from "./site";
import { works } from "./works/works";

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
