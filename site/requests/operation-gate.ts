/** Lets a page drop what it has begun: later answers don't count, and requests that still run are ended. */
export interface OperationGate {
  /** Taken before something begins, and asked about before its result is used. */
  token(): number;
  current(token: number): boolean;
  /** Ends with the gate, unless it is released before. */
  controller(): AbortController;
  release(controller: AbortController): void;
  /** Ends everything that runs, and gives the new token. */
  invalidate(): number;
}

export function operationGate(): OperationGate {
  let now = 0;
  const running = new Set<AbortController>();
  return {
    token: () => now,
    current: token => token === now,
    controller() {
      const controller = new AbortController();
      running.add(controller);
      controller.signal.addEventListener("abort", () => running.delete(controller), { once: true });
      return controller;
    },
    release: controller => void running.delete(controller),
    invalidate() {
      now++;
      for (const controller of running) controller.abort();
      return now;
    },
  };
}
