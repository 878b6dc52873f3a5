import { vi } from "vitest";

/**
 * How long a test waits for what it expects. It costs nothing where that comes, and on a machine that is busy with other
 * things everything takes many times as long.
 */
export const PATIENCE_MS = 60_000;

/** Vitest has a setting for `expect.poll`, but none for this. */
const { waitFor } = vi;
vi.waitFor = (isTrue, wishes) => waitFor(isTrue, wishes ?? PATIENCE_MS);
