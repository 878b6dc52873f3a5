import { parentPort, workerData } from "node:worker_threads";
import { answerTask } from "../src/story/site-regex";

answerTask(workerData, message => parentPort?.postMessage(message));
