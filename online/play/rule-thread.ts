import { parentPort, workerData } from "node:worker_threads";
import { answerTask } from "../../story/site-regex";

answerTask(workerData, message => parentPort?.postMessage(message));
