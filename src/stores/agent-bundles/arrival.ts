import { isRecord } from "#shared/readers.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";

/** What the user wants of an agent that the device unpacks. It may change at any moment. */
export type Wish = {
  isStopped: boolean;
  /** What becomes of the agent of the same name that is there already. */
  decision?: Decision | undefined;
};
export type Decision = "keep_both" | "replace";
type JobClient = Pick<LocalServerClient, "getAgentImportJob" | "cancelAgentImportJob" | "decideAgentImport">;
type Around = {
  /** Whether the device waits for a decision now. */
  onAsked: (isAsked: boolean) => void;
  pause: () => Promise<unknown>;
};

/** Longer than a device takes to start anew. */
export const MOST_SILENT = 120;
const ENDS = ["completed", "failed", "cancelled"] as const;

/**
 * Follows the device's job to its end. What a stop comes too late for has arrived, and counts so. Of a device that says
 * nothing more, nobody knows what it has.
 */
export async function followArrival(client: JobClient, importId: string, wish: Wish, { onAsked, pause }: Around) {
  const key = crypto.randomUUID();
  let isCancelled = false;
  let silent = 0;
  for (;;) {
    try {
      if (wish.isStopped && !isCancelled) {
        await client.cancelAgentImportJob(importId, `${key}-cancel`);
        isCancelled = true;
      }
      if (wish.decision && !wish.isStopped) {
        await client.decideAgentImport(importId, { decision: wish.decision }, `${key}-${wish.decision}`);
        wish.decision = undefined;
      }
      const job: Record<string, unknown> = await client.getAgentImportJob(importId);
      const end = ENDS.find((status) => status === job["status"]);
      if (end) return end;
      onAsked(job["status"] === "waiting_for_decision" || isRecord(job["decision"]));
      // It has heard the stop, and does nothing with it.
      silent = isCancelled ? silent + 1 : 0;
    } catch {
      silent++;
    }
    if (silent >= MOST_SILENT) return "unclear";
    await pause();
  }
}
