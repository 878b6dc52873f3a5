import { useRef } from "react";
import type { KeptVoice } from "../../contract/administration";
import { Button } from "../controls/button";
import { siteApi } from "../requests/site-api";
import { perform, useAdmin, useCard } from "./admin-data";
import { Deed, dateTime, Tag } from "./console-pieces";

/** The voices that readers have had made. */
export function SyntheticVoices() {
  const admin = useAdmin();
  const { value: items, refresh } = useCard("voices", () => siteApi.list<KeptVoice>("/admin/voices"));
  const player = useRef<HTMLAudioElement>(null);

  async function listen(address: string): Promise<void> {
    const audio = player.current;
    if (!audio) return;
    audio.src = address;
    await perform(admin, () =>
      audio.play().catch((error: unknown) => {
        // Another voice has taken its place.
        if (!(error instanceof DOMException && error.name === "AbortError")) throw new Error("这段试听无法播放。");
      }),
    );
  }

  return (
    <section className="ad-card" id="voices">
      <header>
        <h2>🎙 合成音色管理（全部用户 · 共 {items?.length ?? 0} 个）</h2>
        <div className="ad-tools">
          <Deed act={refresh}>刷新</Deed>
        </div>
      </header>
      <table className="ad-table">
        <thead>
          <tr>
            <th>音色 ID</th>
            <th>用户</th>
            <th>类型</th>
            <th>状态</th>
            <th>音色描述</th>
            <th>创建时间</th>
            <th>操作</th>
          </tr>
        </thead>
        <tbody>
          {items?.map(({ voice_id, user_name, kind, charged, prompt, created_at, preview_url }) => (
            <tr key={voice_id}>
              <td translate="no">{voice_id}</td>
              <td translate="no">{user_name || "（已注销）"}</td>
              <td>{kind === "clone" ? "🎚 快速复刻" : "🎨 音色设计"}</td>
              <td>{charged ? <Tag tone="ok">已激活（已收音色费）</Tag> : <Tag>未激活（未收费）</Tag>}</td>
              <td>
                <span className="cut" title={prompt} translate="no">
                  {prompt || "-"}
                </span>
              </td>
              <td>{dateTime(created_at)}</td>
              <td>
                {preview_url ? (
                  <Button className="text" onClick={() => void listen(preview_url)}>
                    ▶ 试听
                  </Button>
                ) : (
                  "-"
                )}
              </td>
            </tr>
          ))}
          {items?.length === 0 && (
            <tr>
              <td colSpan={7}>还没有用户合成音色</td>
            </tr>
          )}
        </tbody>
      </table>
      {/* biome-ignore lint/a11y/useMediaCaption: a few words, which stand beside it */}
      <audio ref={player} hidden />
    </section>
  );
}
