import { REFRESHES_FREELY } from "../../contract/member-levels";
import type { FreeReplies } from "../../contract/online";
import { Dialog } from "../controls/dialog";
import { Button } from "../controls/pieces";
import type { Play } from "../conversation/play-state";
import { refreshReply } from "../conversation/play-turns";

interface DialogParts {
  play: Play;
  message: string;
  free?: FreeReplies;
  onClose(): void;
}

/** Asks with what another reply is paid. */
export function RefreshDialog({ play, message, free, onClose }: DialogParts) {
  function refresh(refresh_mode: "card" | "points"): void {
    onClose();
    void refreshReply(play, message, { refresh_mode });
  }
  return (
    <Dialog title="选择刷新方式" className="l-small" closeLabel="" onClose={onClose}>
      <div className="dlg-body">
        <p>重新生成这条回复，请选择：</p>
        <div className="l-ways">
          <button type="button" onClick={() => refresh("card")}>
            🃏 刷新卡刷新（不扣积分）
            <small>
              当前持有 {free?.refresh_cards ?? 0} 张刷新卡
              {(free?.level ?? 0) >= REFRESHES_FREELY && " · 你已解锁无限刷新"}
            </small>
          </button>
          <button type="button" onClick={() => refresh("points")}>
            💰 积分刷新（按模型正常计费）
          </button>
        </div>
      </div>
      <footer>
        <Button onClick={onClose}>取消</Button>
      </footer>
    </Dialog>
  );
}
