import { again, leaving } from "./again.ts";

/** Hears whenever the user leaves this page or comes back to it. The result ends it. */
export function onReturn(hear: () => void): () => void {
  document.addEventListener("visibilitychange", hear);
  window.addEventListener("focus", hear);
  return () => {
    document.removeEventListener("visibilitychange", hear);
    window.removeEventListener("focus", hear);
  };
}

/** Hears whenever somebody may look at this page again, or nobody does any more: `isLookedAt` tells. The result ends it. */
export function onLook(hear: () => void): () => void {
  // Each has a listener of its own, so that the first one to go doesn't take that of the others along.
  const own = () => hear();
  const endReturn = onReturn(own);
  const off = leaving.add(own);
  return () => {
    endReturn();
    off();
  };
}

/** Hears whenever the user comes back from another window, also from one that lay beside this one. */
export function onFocus(hear: () => void): () => void {
  window.addEventListener("focus", hear);
  return () => window.removeEventListener("focus", hear);
}

/** Looks whenever the page can be seen again, and on wish at once and again and again, but never while it can't. */
export function whileSeen(look: () => void, { atOnce = false, everyMs = 0 } = {}): () => void {
  const lookIfSeen = () => {
    if (!document.hidden) look();
  };
  const end = everyMs ? again(everyMs, lookIfSeen) : undefined;
  document.addEventListener("visibilitychange", lookIfSeen);
  if (atOnce) lookIfSeen();
  return () => {
    end?.();
    document.removeEventListener("visibilitychange", lookIfSeen);
  };
}
