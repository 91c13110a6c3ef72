import type { Message } from "./records.ts";
import { isRunning } from "./status-rank.ts";

/**
 * The reply that a turn's frames belong to: its own host, else the newest running one that no other turn has. A
 * frame of a turn that has ended never takes another turn's reply.
 */
export function findTurnHost(messages: readonly Message[], turnId: string, hasEnded = false): Message | undefined {
  const own = messages.findLast(
    (message) => message.role === "agent" && message.turnId === turnId && message.visible !== false,
  );
  if (own || hasEnded) return own;
  return messages.findLast((host) => isRunning(host) && (!host.turnId || host.turnId.startsWith("pending-")));
}
