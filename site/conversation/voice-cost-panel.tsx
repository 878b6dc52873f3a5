import { useState } from "react";
import { recall, remember } from "../requests/page-memory";
import { HIGHEST_PRICE } from "./speech";
import "./voice-cost-panel.css";

interface Props {
  /** Points for one unit of text, once they are known. */
  price?: number;
  /** The reader's own speech model answers. */
  byok: boolean;
}

/** What hearing a character costs, and the most that one reply may. */
export function VoiceCostPanel({ price, byok }: Props) {
  const [highest, setHighest] = useState(() => recall(HIGHEST_PRICE) ?? "");
  return (
    <details className="l-voice-cost">
      <summary>
        {byok ? "语音使用自定义接口，平台积分为 0" : `语音费用与上限${price ? ` · ${price} 积分/计费字符` : ""}`}
      </summary>
      <p>
        {byok
          ? "接口供应方的费用按其规则结算。"
          : "文本和语音分别计费。汉字按 2 个计费字符计算；相同文字、模型与音色的已缓存语音再次播放不收合成费。语音识别当前不扣平台积分。"}
      </p>
      <label>
        单次语音积分上限
        <input
          type="number"
          min={0}
          inputMode="numeric"
          placeholder="按实际字数结算"
          value={highest}
          onChange={({ target }) => {
            setHighest(target.value);
            remember(HIGHEST_PRICE, target.value);
          }}
        />
      </label>
    </details>
  );
}
