import type { RouterHistory } from "@tanstack/react-router";
import { useChatStore } from "#src/stores/chat/store.ts";
import { turnFeedback } from "#src/stores/chat/turn-feedback.ts";

/** Whatever shows the conversation. */
type Lease = { owners: Set<symbol> };

const MAX_LEASES = 64;
const leases = new Map<string, Lease>();
let shownId: string | null = null;

/** What the screen says of a conversation's turns goes; the conversation itself stays. */
function cleanSession(sessionId: string): void {
  turnFeedback.clearTurnFeedbackForConv(sessionId);
  turnFeedback.clearTerminalPaintProjectionsForConv(sessionId);
}

/** Nobody draws it now, but a turn runs in it or the page is on its way there. */
const continues = (sessionId: string): boolean =>
  sessionId === shownId || useChatStore.getState().turnIdBySession.has(sessionId);

function end(sessionId: string): void {
  leases.delete(sessionId);
  cleanSession(sessionId);
}

function endOwnerless(): void {
  for (const [sessionId, { owners }] of leases) if (owners.size === 0 && !continues(sessionId)) end(sessionId);
}

/** Keeps what the screen knows of a conversation for as long as something shows it. The result lets go. */
export function acquireChatUxSessionLease(sessionId: string): () => void {
  const lease = leases.get(sessionId) ?? { owners: new Set<symbol>() };
  if (leases.size >= MAX_LEASES) endOwnerless();
  if (!leases.has(sessionId) && leases.size >= MAX_LEASES) {
    cleanSession(sessionId);
    return () => {};
  }
  leases.set(sessionId, lease);
  const owner = Symbol(sessionId);
  lease.owners.add(owner);
  return () => {
    if (!lease.owners.delete(owner)) return;
    // Another view of the same conversation may take over in the same breath.
    queueMicrotask(() => {
      const isMeant = leases.get(sessionId) === lease && lease.owners.size === 0;
      if (isMeant && !continues(sessionId)) end(sessionId);
    });
  };
}

let stop: (() => void) | undefined;

/** Runs once in every page. */
export function installChatUxSessionLifecycle(history: RouterHistory): () => void {
  stop?.();
  const note = () => {
    const { pathname, search } = history.location;
    shownId = pathname.startsWith("/workspace/chat") ? new URLSearchParams(search).get("conversationId") : null;
  };
  note();
  const ends = [
    history.subscribe(() => {
      note();
      endOwnerless();
    }),
    useChatStore.subscribe(({ turnIdBySession }, before) => {
      if (turnIdBySession !== before.turnIdBySession) endOwnerless();
    }),
  ];
  stop = () => ends.forEach((end) => end());
  return stop;
}
