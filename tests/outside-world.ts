import { createSocket } from "node:dgram";
import { createServer } from "node:net";
import { networkInterfaces } from "node:os";

/** What stands for the rest of the network: it hears every connection and every packet. */
export interface OutsideWorld {
  /** Host and port for web addresses. */
  web: string;
  /** Host and port for packets. */
  packets: string;
  heard: string[];
  close(): void;
}

export async function openOutsideWorld(): Promise<OutsideWorld> {
  const heard: string[] = [];
  const tcp = createServer(socket => {
    heard.push("connection");
    socket.destroy();
  });
  const udp = createSocket("udp4").on("message", () => heard.push("packet"));
  await new Promise<void>(done => tcp.listen(0, done));
  await new Promise<void>(done => udp.bind(0, done));
  // Not the loopback address, which browsers may treat in a way of its own.
  const own = Object.values(networkInterfaces())
    .flat()
    .find(one => one?.family === "IPv4" && !one.internal);
  const host = own?.address ?? "127.0.0.1";
  return {
    web: `${host}:${(tcp.address() as { port: number }).port}`,
    packets: `${host}:${udp.address().port}`,
    heard,
    close() {
      tcp.close();
      udp.close();
    },
  };
}
