import type { TextFile } from "../../contract/bridge";
import type { Book } from "../../contract/library";
import type { PageContext } from "../shell/page-context";

export async function importWorld(_ctx: PageContext, _source?: TextFile): Promise<Book | null> {
  throw new Error("尚不能导入世界书。");
}
