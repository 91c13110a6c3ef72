import { afterEach, beforeEach, vi } from "vitest";
import { clearAllAuthState } from "#src/services/account/index.ts";
import { resetQcapSession } from "#src/utils/qcap/index.ts";

/** Each test of the file begins in a page that knows no account, and leaves none behind. */
export function beginWithoutAccount(): void {
  beforeEach(() => localStorage.clear());
  afterEach(() => {
    clearAllAuthState();
    resetQcapSession();
    localStorage.clear();
    sessionStorage.clear();
    vi.useRealTimers();
  });
}
