import { account } from "./account";
import { explore } from "./explore";
import { play } from "./play";
import type { Table } from "./service";
import { session } from "./session";
import { studio } from "./studio";
import { talk } from "./talk";
import { works } from "./works";

/** Everything that pages can ask. */
export const tables: Table[] = [session, explore, account, play, talk, studio, works];
