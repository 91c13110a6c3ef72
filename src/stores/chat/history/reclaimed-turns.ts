import { BoundedMap } from "#shared/bounded-map.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { reduce } from "#src/utils/chat/timeline/reduce.ts";
import { isRunning } from "#src/utils/chat/timeline/status-rank.ts";
import { getTurnIdForConv } from "../turns.ts";

const KEPT_MS = 600_000;

type KeptTurn = {
  turnId: string;
  expiresAt: number;
  /** When its last frame came. */
  sealAt?: number;
};

/**
 * Turns that ended unheard, by session. What the screen shows of them stays until the stored history has them, too.
 */
const keptReclaimedTurns = new BoundedMap<string, KeptTurn>();

export function rememberKeptReclaimedTurn(convId: string, turnId: string, sealAt?: number): void {
  const expiresAt = Date.now() + KEPT_MS;
  keptReclaimedTurns.set(convId, { turnId, expiresAt, ...(sealAt !== undefined && { sealAt }) });
}

function keptReclaimedTurnFor(convId: string): KeptTurn | undefined {
  const kept = keptReclaimedTurns.get(convId);
  if (kept && kept.expiresAt > Date.now()) return kept;
  keptReclaimedTurns.delete(convId);
  return undefined;
}

export const clearAllKeptReclaimedTurns = (): void => keptReclaimedTurns.clear();

/** The kept turn that a stored page doesn't have. Once the page has it, or goes on behind it, the page is right. */
export function keptReclaimedTurnForSnapshot(
  convId: string,
  page: readonly Message[],
  existing: readonly Message[],
  activeTurnId: string | undefined,
): string | undefined {
  const turnId = keptReclaimedTurnFor(convId)?.turnId;
  if (turnId === undefined || turnId === activeTurnId) return undefined;
  const isOwn = (message: Message) => message.turnId === turnId;
  const lastOnPage = page.findLastIndex(isOwn);
  const earlier = existing.slice(0, existing.findLastIndex(isOwn) + 1).map((message) => message.turnId);
  const known = new Set(lastOnPage >= 0 ? [] : earlier);
  const isLaterAsk = (message: Message) =>
    message.role === "user" && message.turnId !== undefined && !isOwn(message) && !known.has(message.turnId);
  const isSuperseded = (lastOnPage >= 0 || earlier.length > 0) && page.slice(lastOnPage + 1).some(isLaterAsk);
  if (isSuperseded || page.some((message) => isOwn(message) && message.role === "agent")) {
    keptReclaimedTurns.delete(convId);
    return undefined;
  }
  return getTurnIdForConv(convId) === turnId ? undefined : turnId;
}

/** The device has said that the turn doesn't run any more. */
export function settleKeptReclaimedTurn(convId: string, turnId: string, messages: Message[]): Message[] {
  const kept = keptReclaimedTurnFor(convId);
  const open = messages.filter((message) => message.turnId === turnId && isRunning(message));
  if (open.length === 0) return messages;
  console.warn("[chat] idle resume reload kept reclaimed turn output", convId, turnId, open.length, kept?.sealAt);
  return open.reduce((list, host) => reduce(list, sealed(host, kept?.sealAt)), messages);
}

function sealed({ id, content, streamingContent = "", historyBodyAuthority }: Message, at: number | undefined) {
  const authority = historyBodyAuthority ?? { source: "legacy" as const };
  return {
    source: "local" as const,
    host: { id },
    replace: {
      content: content || streamingContent,
      streamingContent: undefined,
      agentStatus: "done" as const,
      ...(content && { historyBodyAuthority: authority }),
      ...(!content && streamingContent && { historyBodyAuthority: { source: "live" as const } }),
    },
    seal: { aborted: true, text: true, tools: true, ...(at !== undefined && { at }) },
  };
}
