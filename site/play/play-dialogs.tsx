import { useState } from "react";
import { flushSync } from "react-dom";
import type { WidgetState } from "../../kit/site-widget";
import { ActionButton } from "../controls/action-button";
import { Dialog } from "../controls/dialog";
import { Outcome } from "../controls/outcome";
import { change } from "../controls/store";
import { useAction } from "../controls/use-action";
import { useLoaded } from "../controls/use-loaded";
import { refreshWorld } from "../conversation/conversations";
import { goOnWith } from "../conversation/draft-box";
import { placeFields } from "../conversation/play-place";
import { nothingTold, type Play } from "../conversation/play-state";
import { useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { stateOnItsWay, type WidgetKeeper, WidgetRuntime } from "../texts/widget-runtime";

interface DialogParts {
  play: Play;
  onClose(): void;
}

const SCORES = Array.from({ length: 10 }, (_, index) => index + 1);

export function RatingDialog({ play, onClose }: DialogParts) {
  const [score, setScore] = useState(0);
  const ratePlayWork = useAction(async () => {
    await siteApi.post("/apps/rating", { app_id: play.place.id, rating: score });
    change(play, { ...nothingTold, info: `评分成功：${score} 分` });
    void refreshWorld(play);
    onClose();
  });
  return (
    <Dialog title="个人评分" className="l-small" onClose={onClose}>
      <div className="dlg-body">
        <div className="l-score" role="group" aria-label="个人评分">
          {SCORES.map(one => (
            <button type="button" key={one} aria-pressed={one <= score} onClick={() => setScore(one)}>
              {one}
            </button>
          ))}
        </div>
        <p className="l-muted">当前选择：{score} 分</p>
        <Outcome of={ratePlayWork} />
      </div>
      <footer>
        <ActionButton className="primary" disabled={!score} action={ratePlayWork}>
          提交评分
        </ActionButton>
      </footer>
    </Dialog>
  );
}

interface WidgetParts extends DialogParts {
  text: string;
  message: string;
}

/** A small page that a message brings along. What it hands over goes no further than the draft. */
export function WidgetDialog({ play, text, message, onClose }: WidgetParts) {
  const { user } = useSession();
  const { place, state } = play;
  const scope = [user?.id ?? "guest", place.id, state.openId, message].join(":");
  const path = `/messages/${encodeURIComponent(message)}/widget`;
  // Asked while the latest state is still on its way there, the service would answer with the one before.
  const load = async () => {
    const state = stateOnItsWay(scope);
    return state ? { state } : siteApi.get<Pick<WidgetKeeper, "state">>(path, placeFields(place));
  };
  const kept = useLoaded(load, path, { isReadOnce: true });
  const keep = (state: WidgetState) => siteApi.post(path, { state, ...placeFields(place) });
  return (
    <Dialog title="互动组件" onClose={onClose}>
      <div className="dlg-body">
        {kept.failure && <p role="alert">{kept.failure}</p>}
        {kept.value && (
          <WidgetRuntime
            html={text}
            scope={scope}
            keeper={{ state: kept.value.state, keep }}
            onClose={onClose}
            onApply={result => {
              change(play, { ...nothingTold, info: "组件结果已填入草稿，确认后发送" });
              // At once, or it would take the focus from whatever is pressed next.
              flushSync(onClose);
              goOnWith(play, result);
            }}
          />
        )}
      </div>
    </Dialog>
  );
}
