import { snMatches } from "#shared/device-serial.ts";
import { isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";

/** What an endpoint says when it is asked who it is. */
export type IdentityVerdict =
  | { status: "match" | "mismatch"; actualSn: string }
  /** "not_found": it has no address for the question. "error": no usable answer came. */
  | { status: "unavailable"; reason: "not_found" | "error" };

export type GateDecision = { accept: true } | { accept: false; reason: string };

/** Another device answers there. */
export class IdentityMismatchError extends Error {
  override readonly name = "IdentityMismatchError";
}

export type IdentityOptions = {
  /** How often it is asked again, at once. */
  retries?: number;
  timeoutMs?: number;
};

/** Never fails. */
export async function verifyEndpointIdentity(
  client: Pick<LocalServerClient, "fetchIdentity">,
  expectedSn: string,
  { retries = 0, timeoutMs = 3000 }: IdentityOptions = {},
): Promise<IdentityVerdict> {
  for (let attempt = 0; attempt <= retries; attempt++) {
    try {
      const { sn: actualSn } = await client.fetchIdentity({ timeoutMs });
      if (actualSn) return { status: snMatches(expectedSn, actualSn) ? "match" : "mismatch", actualSn };
    } catch (error) {
      if (isMissingRouteError(error)) return { status: "unavailable", reason: "not_found" };
    }
  }
  return { status: "unavailable", reason: "error" };
}

/** The one rule by which an endpoint is trusted: only when it names the expected serial number. */
export function gateVerdict(verdict: IdentityVerdict): GateDecision {
  switch (verdict.status) {
    case "match":
      return { accept: true };
    case "mismatch":
      return { accept: false, reason: `SN mismatch (got ${verdict.actualSn})` };
    case "unavailable":
      return { accept: false, reason: `identity unavailable (${verdict.reason})` };
  }
}

/** Passes quietly when the endpoint is the expected device. `label` says in logs which way was tried. */
export async function assertEndpointIdentity(
  client: Pick<LocalServerClient, "fetchIdentity">,
  expectedSn: string,
  label: string,
  options?: IdentityOptions,
): Promise<void> {
  const verdict = await verifyEndpointIdentity(client, expectedSn, options);
  const decision = gateVerdict(verdict);
  if (decision.accept) return;
  const message = `${label}: ${decision.reason}`;
  console.warn(`[identity-gate] reject ${message} (expected ${expectedSn})`);
  throw verdict.status === "mismatch" ? new IdentityMismatchError(message) : new Error(message);
}
