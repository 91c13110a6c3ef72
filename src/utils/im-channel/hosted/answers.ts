import {
  filledText,
  finite,
  flag,
  isOneOf,
  isRecord,
  mapped,
  oneOf,
  openRecord,
  optional,
  or,
  type ReadBy,
  text,
} from "#shared/readers.ts";
import { normalizeOrNull } from "#shared/authorization/allowed-addresses.ts";

const word = text(400);
const maybe = optional(word);

const unwrapped = (value: unknown): unknown => (isRecord(value) && isRecord(value["data"]) ? value["data"] : value);

const capability = openRecord({
  protocol: maybe,
  shared_setup_version: optional(finite),
  client_cleanup_handoff_v1: or(flag, false),
  available: or(flag, false),
  managed_available: or(flag, false),
  /** A new bot can take the place of the one that is there. */
  telegram_rebind_v1: or(flag, false),
  reason_code: maybe,
});
export interface HostedCapability {
  available: boolean;
  managed_available: boolean;
  telegram_rebind_v1: boolean;
  reason_code?: string | undefined;
}

/**
 * Whether the makers' own bot can be used, and whether the cloud makes bots for the user. What a device of another age
 * begins in its own way would never end here.
 */
export const hostedCapability =
  (kind: string) =>
  (value: unknown): HostedCapability | undefined => {
    const told = capability(unwrapped(value));
    const isSame =
      kind === "slack"
        ? told?.shared_setup_version === 1 && told.client_cleanup_handoff_v1
        : told?.protocol === "official_v1";
    return told && { ...told, available: told.available && isSame };
  };

/** Reasons that pass by themselves in a moment. */
export const isShortlyAway = ({ reason_code: reason }: HostedCapability): boolean =>
  reason === "official_receiver_not_ready" || reason === "official_service_unavailable";

export const managedCreation = openRecord({
  binding_id: word,
  bot_name: maybe,
  expires_at: maybe,
  authorize_url: optional(text(8192)),
  manager_deeplink: optional(text(8192)),
  pair_code: maybe,
  suggested_username: maybe,
});

/** What came of letting go at the cloud. */
export const hostedCleanupEnd = mapped(
  openRecord({
    completed: flag,
    outcome: oneOf("disconnected", "disconnected_provider_cleanup_required", "disconnect_retry_required"),
    correlation_id: maybe,
  }),
  // Whoever has to take something away by hand needs to know under which number.
  (end) => (end.outcome === "disconnected_provider_cleanup_required" && !end.correlation_id ? undefined : end),
);
export type HostedCleanupEnd = ReadBy<typeof hostedCleanupEnd>;

const STATUSES = [
  "pending",
  "app_token_required",
  "connected",
  "failed",
  "cancelled",
  "disconnected",
  "expired",
] as const;

/** How a binding stands. Whatever isn't known yet counts as waiting. */
export type HostedSession = {
  bindingId: string;
  status: (typeof STATUSES)[number];
  /** Where the user allows it; only pages that may be opened. */
  address?: string | undefined;
  /** Milliseconds since 1970, by the cloud's clock. */
  expiresAt?: number | undefined;
  errorCode?: string | undefined;
};
const OVER: readonly string[] = ["failed", "cancelled", "disconnected", "expired"];
export const isOver = ({ status }: HostedSession): boolean => OVER.includes(status);

const answer = openRecord({
  kind: maybe,
  agent_id: maybe,
  device_sn: maybe,
  binding_id: text(256),
  status: mapped(filledText(64), (word) => (isOneOf(STATUSES, word) ? word : "unknown")),
  connected: flag,
  exists: optional(flag),
  expires_at: maybe,
  auth_url: optional(text(8192)),
  start_url: optional(text(8192)),
  error_code: maybe,
});

/** Whose answer it has to be. */
export type Expected = { kind: string; agentId: string; deviceSn: string; bindingId?: string | undefined };

/** An answer about something else, or one that contradicts itself, is none. */
export function hostedSession(value: unknown, expected: Expected): HostedSession | undefined {
  const told = answer(unwrapped(value));
  if (!told) return undefined;
  const status = told.status === "unknown" ? "pending" : told.status;
  if (told.status !== "unknown" && told.connected !== (status === "connected")) return undefined;
  const { kind = expected.kind, agent_id = expected.agentId, device_sn = expected.deviceSn } = told;
  const isOther =
    kind !== expected.kind ||
    agent_id !== expected.agentId ||
    device_sn.toUpperCase() !== expected.deviceSn.toUpperCase() ||
    (expected.bindingId !== undefined && told.binding_id !== expected.bindingId);
  if (isOther) return undefined;
  return {
    bindingId: told.binding_id,
    status: told.exists === false ? "expired" : status,
    address: hostedAddress(expected.kind, told.auth_url || told.start_url),
    expiresAt: Date.parse(told.expires_at ?? "") || undefined,
    errorCode: told.error_code,
  };
}

const PAGES: Readonly<Record<string, RegExp>> = {
  telegram: /^https:\/\/t\.me\//,
  discord: /^https:\/\/discord\.com\/oauth2\/authorize\?/,
  slack: /^https:\/\/(?:slack\.com\/oauth\/v2\/authorize|[^/]+\/(?:agent-callback\/)?im\/hosted\/slack\/start)\?/,
};

/** The messenger's own page for this, or nothing. */
export function hostedAddress(kind: string, value: string | undefined): string | undefined {
  const address = value && normalizeOrNull(value);
  if (!address || !PAGES[kind]?.test(address)) return undefined;
  const { searchParams } = new URL(address);
  const isWhole =
    kind === "telegram" ||
    (searchParams.getAll("state").length === 1 &&
      searchParams.get("state") !== "" &&
      (kind !== "discord" || (searchParams.get("response_type") === "code" && !!searchParams.get("client_id"))));
  return isWhole ? address : undefined;
}
