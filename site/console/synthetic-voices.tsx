import { useRef } from "react";
import type { KeptVoice } from "../../contract/administration";
import { Table, TextButton } from "../controls/pieces";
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
      <Table
        className="ad-table"
        heads={["音色 ID", "用户", "类型", "状态", "音色描述", "创建时间", "操作"]}
        empty={items?.length === 0 && "还没有用户合成音色"}
      >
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
            <td>{preview_url ? <TextButton onClick={() => void listen(preview_url)}>▶ 试听</TextButton> : "-"}</td>
          </tr>
        ))}
      </Table>
      {/* biome-ignore lint/a11y/useMediaCaption: a few words, which stand beside it */}
      <audio ref={player} hidden />
    </section>
  );
}
