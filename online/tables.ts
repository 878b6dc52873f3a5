import { account } from "./account";
import { checkin } from "./checkin";
import { decor } from "./decor";
import { explore } from "./explore";
import { ownModels } from "./own-models";
import { play } from "./play";
import type { Table } from "./service";
import { session } from "./session";
import { studio } from "./studio";
import { talk } from "./talk";
import { works } from "./works";

/** Everything that pages can ask. */
export const tables: Table[] = [session, explore, account, decor, checkin, ownModels, play, talk, studio, works];
