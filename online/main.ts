import { people } from "./content/people";
import { startSite } from "./start";

/** Starts the service for people to try, and says where it is and who can sign in. */
export async function main(root: string, args: string[]): Promise<void> {
  const port = readPort(args);
  // A pace at which one can watch the text arrive.
  const pen = { paceMs: 30, keepsRequests: false };
  const { address } = await startSite({ port, root, ...pen }).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== "EADDRINUSE") throw error;
    console.error(`端口 ${port} 已被占用，请用 npm run site -- --port 0 换一个。`);
    process.exit(1);
  });
  console.log(address);
  for (const { email, password, name, ban } of people)
    if (email && password) console.log(`${email}  密码 ${password}  ${name}${ban ? "（已封禁）" : ""}`);
}

const USUAL_PORT = 8030;

function readPort(args: string[]): number {
  const place = args.findIndex(arg => /^--port\b/.test(arg));
  if (place < 0) return USUAL_PORT;
  const port = Number(args[place]?.split("=")[1] ?? args[place + 1]);
  if (Number.isInteger(port) && port >= 0 && port < 65_536) return port;
  console.error("端口应为 0 到 65535 之间的整数。");
  process.exit(1);
}
