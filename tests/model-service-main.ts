import { startModelService } from "../stand-in/model-service";

// A pace at which one can watch the text arrive.
const { url } = await startModelService({ port: Number(process.argv[2]) || 0, paceMs: 30 });
console.log(url);
