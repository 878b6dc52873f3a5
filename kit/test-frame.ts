/** Speaks as the document in a frame does through its gate. */
export function talkThrough(source: unknown): (message: object) => void {
  const port: Partial<MessagePort> = { close: () => {} };
  dispatchEvent(Object.assign(new Event("message"), { source, ports: [port] }));
  return message => {
    const event = { data: JSON.stringify(message), timeStamp: performance.now() } as MessageEvent;
    port.onmessage?.call(port as MessagePort, event);
  };
}
