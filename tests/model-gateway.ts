import type { MainRequest } from "../contract/channels";
import type { ModelConnection, Settings } from "../contract/library";
import { registerModels } from "../desktop/models";
import type { AppWindow, ChannelHandler } from "../desktop/platform/types";

/** The host's model gateway without a window, a database and a keyring. */
export function openGateway(settings: Partial<Settings>) {
  const handlers = new Map<MainRequest, ChannelHandler>();
  const secrets = new Map<string, string>();
  const keyring = { open: async () => {} };
  registerModels({
    ipc: { handle: (channel, handler) => void handlers.set(channel, handler) },
    library: {
      settings: () => settings as Settings,
      secret: id => secrets.get(id) ?? null,
      setSecret: (id, value) => void (value ? secrets.set(id, value) : secrets.delete(id)),
    },
    credentials: {
      async encrypt(text) {
        await keyring.open();
        return Buffer.from(text).reverse();
      },
      async decrypt(bytes) {
        await keyring.open();
        return Buffer.from(bytes).reverse().toString();
      },
    },
    desktop: { askForPath: async () => null },
    whenPageGoes: () => {},
  });

  /** A page that calls the gateway; `onEvent` gets what the gateway tells it. */
  function openPage(id: number, onEvent: (payload: unknown) => void = () => {}) {
    const window = { id, isClosed: false, tell: (_channel, payload) => onEvent(payload) } as AppWindow;
    const frame = { url: "ltxy://app/index.html", isMain: true };
    return async (channel: MainRequest, input?: unknown): Promise<unknown> =>
      handlers.get(channel)?.({ channel, window, frame }, input);
  }

  return { secrets, keyring, openPage };
}

export const connectionTo = (baseUrl: string, rest: Partial<ModelConnection> = {}): ModelConnection => ({
  id: "own",
  name: "本机",
  baseUrl,
  model: "quiet-1",
  ...rest,
});
