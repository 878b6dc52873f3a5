import { type RegexRule, rewriteText } from "./site-regex";

self.onmessage = ({ data }: MessageEvent<{ text: string; rules: RegexRule[] }>) =>
  self.postMessage(rewriteText(data.text, data.rules));
