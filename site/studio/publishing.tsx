import { type ReactNode, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { Link } from "react-router";
import type { WorldPackage } from "../../contract/studio";
import { Dialog } from "../controls/dialog";
import { download } from "../controls/download";
import { Button, TextButton } from "../controls/pieces";
import { useAction } from "../controls/use-action";
import { useHost } from "../requests/host";
import { siteApi } from "../requests/site-api";
import { WorldIcon } from "../worlds/world-icon";
import { AssistWords } from "./assist-card";
import { useEditor, useWork } from "./editor-context";
import { useHomeWords } from "./home-words";
import { lacksPrompt, publishWork } from "./work-editor";

/** Where readers will find the work. */
export function PublishDestinationNote() {
  const isCard = useWork(({ app }) => !!app.char_card);
  const { application } = useHost();
  const here = useHomeWords();
  const shelf = isCard ? "角色卡将保存在本机vozi的角色卡书架。" : "发布后，可在本机汐屿轮回书架中打开这部作品。";
  return (
    <aside className="st-bound" aria-label="发布去向">
      <WorldIcon name={isCard ? "chat" : "compass"} />
      <b>发布去向：{here(isCard ? "vozi" : "汐屿轮回")}</b>
      <span>{application ? shelf : "提交后由站点审核，通过后所有读者都能看到。"}</span>
      {application && <Link to={isCard ? "/xiyu" : "/"}>返回软件</Link>}
    </aside>
  );
}

/** Why the work isn't out. It stays while its author mends it, until it is handed in again. */
export function SentBack() {
  const note = useWork(({ app }) => app.review_note);
  if (!note) return null;
  return (
    <section className="st-sent-back" aria-labelledby="review-note">
      <h2 id="review-note">审核意见</h2>
      <p translate="no">{note}</p>
    </section>
  );
}

/** What a reader meets first, and what is still missing. It blocks nothing. */
function Review() {
  const app = useWork(state => state.app);
  const config = useWork(state => state.config);
  const here = useHomeWords();
  const prompt = (config.pre_prompt ?? "").trim();
  const isShort = useWork(lacksPrompt);
  const actions = config.suggested_questions.filter(Boolean).length;
  const opening = config.opening_statement || config.ai_opening_statements || "";
  const hasForm = !!config.form_html || config.pre_chat_form.length > 0;
  return (
    <section className="st-review" aria-label="发布前检查">
      <h3>发布前检查</h3>
      <dl>
        <Check name="叙事规则" isOpen={isShort}>
          {isShort ? "还需填写至少 20 字的主提示词" : prompt ? `已填写 · ${prompt.length} 字` : "沿用作品现有设定"}
        </Check>
        <Check name="玩家开场">
          {opening.trim() ? "已填写开场文本" : hasForm ? "从角色表单开始" : "从玩家的第一条输入开始"}
        </Check>
        <Check name="首轮行动">{actions > 0 ? `${actions} 条建议行动` : "玩家自由输入"}</Check>
        <Check name="发布位置">{here(app.char_card ? "vozi · 角色卡库" : "汐屿轮回 · 世界书架")}</Check>
      </dl>
    </section>
  );
}

const Check = ({ name, isOpen = false, children }: { name: string; isOpen?: boolean; children: ReactNode }) => (
  <div>
    <dt>{name}</dt>
    <dd className={isOpen ? "open" : undefined}>{children}</dd>
  </div>
);

export function PublishDialog({ onClose }: { onClose(): void }) {
  const editor = useEditor();
  const { name, char_card } = useWork(state => state.app);
  const notice = useWork(state => state.notice);
  const error = useWork(state => state.error);
  const isBusy = useWork(state => state.isSaving || state.isPublishing);
  const { application } = useHost();
  const here = useHomeWords();
  const body = useRef<HTMLDivElement>(null);
  const shelf = char_card
    ? "发布后，这张角色卡将出现在本机vozi的角色卡书架。"
    : "发布后，这部作品将出现在本机汐屿轮回的书架。";
  const [isBooked, setBooked] = useState(false);
  const [time, setTime] = useState("");
  const publish = async () => {
    const place = here(char_card ? "vozi" : "汐屿轮回");
    const isOut = await publishWork(editor, isBooked ? new Date(time) : null, place, !application);
    // Whoever has opened the dialog again meanwhile has something else in mind. At once, or it would still say that it is done.
    if (isOut && body.current) flushSync(onClose);
  };
  return (
    <Dialog
      title={
        <>
          即将发布作品《<span translate="no">{name}</span>》
        </>
      }
      closeLabel=""
      onClose={onClose}
    >
      <div ref={body} className="dlg-body">
        <p>{application ? shelf : "提交后由站点审核，通过后所有读者都能看到。"}</p>
        <Review />
        <label className="ui-tick st-when">
          <input type="checkbox" checked={isBooked} onChange={event => setBooked(event.target.checked)} />
          定时发布（到点自动{application ? "上架" : "提交审核"}）
        </label>
        {isBooked && (
          <label className="ui-field">
            发布时间
            {/* Otherwise a year takes six digits, and nobody could say when that is. */}
            <input
              type="datetime-local"
              max="9999-12-31T23:59"
              value={time}
              onChange={event => setTime(event.target.value)}
            />
          </label>
        )}
        <AssistWords notice={notice} error={error} />
      </div>
      <footer>
        <Button onClick={onClose}>关闭</Button>
        <Button className="primary" disabled={isBusy || (isBooked && !time)} onClick={() => void publish()}>
          发布
        </Button>
      </footer>
    </Dialog>
  );
}

/** How to write a world that answers. */
export function Guide({ onClose, onPreview }: { onClose(): void; onPreview(): void }) {
  const isCard = useWork(({ app }) => !!app.char_card);
  const here = useHomeWords();
  const preview = () => {
    onClose();
    onPreview();
  };
  return (
    <Dialog title="创作指南" closeLabel="" onClose={onClose}>
      <div className="dlg-body">
        <ol className="st-steps">
          <li>先写玩家的身份、眼前的难题，以及世界会怎样回应。</li>
          <li>在草稿预览里走两条不同的路，检查首轮选择和人物反应。</li>
          <li>
            {here(
              isCard
                ? "发布角色卡后，从vozi打开它。"
                : "发布后，从汐屿轮回打开作品。选择「分享世界书」可导出已发布版本，其他玩家可直接导入。",
            )}
          </li>
        </ol>
        <Review />
      </div>
      <footer>
        <Button onClick={onClose}>关闭</Button>
        <Button className="primary" onClick={preview}>
          打开草稿预览
        </Button>
      </footer>
    </Dialog>
  );
}

/** Makes a file of what readers have, for other players. */
export function Share() {
  const { id } = useEditor();
  const { application } = useHost();
  const [isOpen, setOpen] = useState(false);
  const making = useAction(async () => {
    const { name, text } = await siteApi.get<WorldPackage>(`/my/apps/${id}/world-package`);
    download(name, new Blob([text], { type: "application/octet-stream" }));
    return application ? `${name} 已备好，保存在哪里由你选择。` : `已生成 ${name}`;
  });

  const open = () => {
    making.clear();
    setOpen(true);
  };
  return (
    <>
      <TextButton onClick={open}>分享世界书</TextButton>
      {isOpen && (
        <Dialog title="分享世界书" closeLabel="" onClose={() => setOpen(false)}>
          <div className="dlg-body">
            <p>导出最近一次发布的作品及配套素材。对方可在汐屿轮回的书架导入 .ltworld 开始游玩。角色卡会进入vozi。</p>
            <p className="l-muted" role="status">
              {making.isBusy ? "正在校验作品和素材…" : making.notice || making.failure}
            </p>
          </div>
          <footer>
            <Button onClick={() => setOpen(false)}>关闭</Button>
            <Button className="primary" disabled={making.isBusy} onClick={() => void making.run()}>
              导出已发布版本
            </Button>
          </footer>
        </Dialog>
      )}
    </>
  );
}
