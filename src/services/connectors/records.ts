/** What the cloud says about services and accounts. A record that can't be read hides only itself. */
import { cut } from "#shared/cut.ts";
import {
  count,
  filledText,
  finite,
  flag,
  list,
  listOrNull,
  mapped,
  optional,
  or,
  record,
  shownText,
  text,
  type ReadBy,
  type Reader,
} from "#shared/readers.ts";

const id = filledText(128);
const word = or(text(64), "");

/** How many bytes the names of tools may take: a service with hundreds of them mustn't hide itself or others. */
const MOST_TOOL_BYTES = 12_000;

const toolName = filledText(128);

/** The names in their order, as many as there is room for. A catalogue has thousands, so they are gone through once. */
export const toolNames: Reader<string[]> = (value) => {
  if (!Array.isArray(value)) return undefined;
  let room = MOST_TOOL_BYTES;
  const names = value.filter((name): name is string => {
    if (room < 0 || toolName(name) === undefined) return false;
    room -= (name as string).length * 3;
    return room >= 0;
  });
  return names.slice(0, 1024);
};

const account = record({
  id: filledText(512),
  provider_id: or(id, ""),
  account_alias: or(shownText(160), ""),
  account_display_name: optional(shownText(160)),
  account_external_id: or(text(512), ""),
  status: word,
  unified_state: optional(text(64)),
  scopes: or(list(text(256), 32), []),
  last_used_at: optional(text(64)),
  credential_generation: optional(count),
  updated_at: optional(text(64)),
});
/** An account of the user with a service. */
export type ConnectorAccount = ReadBy<typeof account>;

const readProvider = record({
  id,
  name: mapped(filledText(1_000_000), (name) => cut(name, 128)),
  description: optional(shownText(400)),
  icon_url: optional(text(2048)),
  category: word,
  auth_type: optional(text(64)),
  auth_flow: optional(text(64)),
  capabilities: or(toolNames, []),
  default_policy_enabled: optional(flag),
  /** What holds once an account is connected. */
  authorized_default_policy_enabled: optional(flag),
  default_policy_disabled_tools: optional(list(filledText(128), 4096)),
  status: word,
  unified_state: optional(text(64)),
  authorization_disabled: optional(flag),
  authorization_available: optional(flag),
  authorization_unavailable_reason: optional(text(128)),
  sort_order: or(finite, 0),
  connections: or(list(account, 64), []),
});
/** Of the tools that are off only those count that could be on. */
const provider = mapped(readProvider, (read) => {
  const { default_policy_disabled_tools: off, ...rest } = read;
  if (!off?.length) return rest;
  const tools = new Set(read.capabilities);
  return { ...rest, default_policy_disabled_tools: off.filter((tool) => tools.has(tool)) };
}) as typeof readProvider;
/** A service that agents can reach with an account of the user, and the accounts that there are. */
export type ConnectorProvider = ReadBy<typeof provider>;

export const readProviders = record({ providers: listOrNull(provider, 500) });

export const readPagination = record({
  has_more: or(flag, false),
  next_cursor: optional(filledText(1024)),
  total: optional(count),
});

/** Any sign, but none that controls: it becomes a part of addresses. */
const state = mapped(filledText(512), (value) => (/\p{Cc}/u.test(value) ? undefined : value));
const generation = {
  connection_id: optional(filledText(512)),
  credential_generation: optional(count),
  connection_updated_at: optional(text(64)),
};

/** An attempt to connect an account, as the cloud has opened it. */
export const readAuthorization = record({
  authorize_url: or(text(16_384), ""),
  state,
  expires_at: filledText(64),
  auth_type: optional(text(64)),
  auth_flow: optional(text(64)),
  status_url: optional(text(2048)),
  cancel_url: optional(text(2048)),
  /** Read by its own rules before anything is opened. */
  launch: optional((value) => value),
  authorization_method: optional(text(64)),
  authorization_step: optional(text(64)),
  poll_interval_ms: optional(finite),
});
export type ConnectorAuthorization = ReadBy<typeof readAuthorization> & {
  /** The service that was asked for; the cloud doesn't say it. */
  requested_provider_id?: string;
};

/** What has become of an attempt. */
export const readAuthorizationStatus = record({
  state,
  provider_id: id,
  status: filledText(64),
  last_error_code: optional(text(128)),
  authorization_step: optional(text(64)),
  authorization_method: optional(text(64)),
  expires_at: optional(text(64)),
  authorize_url: optional(text(16_384)),
  poll_interval_ms: optional(finite),
  ...generation,
});
export type ConnectorAuthorizationStatus = ReadBy<typeof readAuthorizationStatus>;

export type AccountSelection = "current" | "fresh";
