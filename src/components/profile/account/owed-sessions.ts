import { useEffect } from "react";
import { endOwedSessions } from "#src/stores/account-security/other-sessions.ts";

/** A window that was closed right after a new password may have left others signed in. */
export function OwedSessions(): null {
  useEffect(endOwedSessions, []);
  return null;
}
