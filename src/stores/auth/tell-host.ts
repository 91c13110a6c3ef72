import type { AccountSession } from "#shared/bridge/account-session-calls.ts";
import type { Scope } from "#shared/scope.ts";
import { desktop } from "#src/utils/desktop.ts";
import { sessionNumber, subscribeSessionEpochBoundary, tokenStorage } from "#src/utils/session/index.ts";
import { useAuthStore } from "./store.ts";

/** Keeps the host's knowledge of whose session it is true. What it returns tells it now. */
export function keepHostInformed(life: Scope): () => void {
  const sessionIs = desktop()?.accountSession?.is;
  if (!sessionIs) return () => {};
  let told = "";
  const tell = () => {
    const session = sessionHere();
    const text = JSON.stringify(session);
    if (text === told) return;
    told = text;
    // Storage that was lost begins to count anew, but the host has work of later sessions.
    const known = sessionIs(session);
    if (known > session.sessionEpoch) tokenStorage.countOnFrom(known);
  };
  life.add(subscribeSessionEpochBoundary(tell));
  // Some accounts are known by their profile alone, which comes later.
  life.add(useAuthStore.subscribe(tell));
  return tell;
}

function sessionHere(): AccountSession {
  const sessionEpoch = sessionNumber();
  const ownerId = tokenStorage.getUserSub();
  return ownerId === undefined ? { state: "signed-out", sessionEpoch } : { state: "active", ownerId, sessionEpoch };
}
