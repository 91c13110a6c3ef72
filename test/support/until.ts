import { vi } from "vitest";

/** Waits for a fact. On a busy computer that can take much longer than a second. */
export const until = (fact: () => unknown): Promise<unknown> => vi.waitUntil(fact, { timeout: 60_000, interval: 5 });
