import { useEffect } from "react";
import { keepEndingOwedSessions } from "#src/stores/account-security/other-sessions.ts";

/** Lost requests after a new password may have left others signed in. */
export function OwedSessions(): null {
  useEffect(keepEndingOwedSessions, []);
  return null;
}
