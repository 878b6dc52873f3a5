import { answerTask, type RegexTask } from "./site-regex";

self.onmessage = ({ data }: MessageEvent<RegexTask>) => answerTask(data, message => self.postMessage(message));
