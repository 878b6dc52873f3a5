import type { Table } from "./service";
import { session } from "./session";

/** Everything that pages can ask. */
export const tables: Table[] = [session];
