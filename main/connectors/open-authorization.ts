import { waitAtMost } from "#shared/within-time.ts";
import type { Log } from "#platform/shell.ts";
import {
  normalizeExternalAuthorizationUrl,
  onAuthorizationUrlRejected,
} from "#shared/authorization/refused-addresses.ts";
import type { AppendRejection } from "./rejection-log.ts";

const EXTERNAL_AUTHORIZATION_OPEN_TIMEOUT_MS = 10_000;

type Opening = {
  url: unknown;
  trustedSender: boolean;
  /** Hands the address to the system; false when it doesn't take it. */
  openExternal: (address: string) => Promise<boolean>;
  appendRejection: AppendRejection;
  log: Log;
  timeoutMs?: number;
};

/** Opens a service's authorization page in the browser. True when the system took the address in time. */
export async function openExternalAuthorization(opening: Opening): Promise<boolean> {
  const { url, trustedSender, openExternal, appendRejection, log } = opening;
  if (!trustedSender) {
    log("warning", "[shell:openAuthorizationUrl] rejected untrusted sender");
    return false;
  }
  const off = onAuthorizationUrlRejected((rejection) => appendRejection(rejection, "main", new Date()));
  let address: string | null;
  try {
    address = normalizeExternalAuthorizationUrl(url);
  } finally {
    off();
  }
  if (!address) return false;

  const opened = openExternal(address).then(
    (taken) => (taken ? ("opened" as const) : ("os_opener_error" as const)),
    () => "os_opener_error" as const,
  );
  const patience = opening.timeoutMs ?? EXTERNAL_AUTHORIZATION_OPEN_TIMEOUT_MS;
  const outcome = await waitAtMost(patience, opened, "timeout" as const);
  if (outcome === "opened") return true;
  log("error", "[shell:openAuthorizationUrl] failed to open authorization URL", { reason: outcome });
  return false;
}
