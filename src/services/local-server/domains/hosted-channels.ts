import { snMatches } from "#shared/device-serial.ts";
import {
  filledText,
  numeric,
  flag,
  mapped,
  matching,
  oneOf,
  openRecord,
  optional,
  type ReadBy,
  text,
  wholeList,
  within,
} from "#shared/readers.ts";
import { hostedCapability, hostedCleanupEnd, managedCreation } from "#src/utils/im-channel/hosted/answers.ts";
import type { LocalServerCore } from "../core.ts";
import { call, path, run, withQuery } from "../device-call.ts";
import { forwarded } from "./forwarded.ts";
import { keyed } from "./keyed.ts";

const CHANNEL = "/api/v1/channel";
const word = text(400);

/** Where the device has what belongs to a way: the makers' shared Slack application stands apart. */
const placeOf = (kind: string, way: HostedWay): string => {
  if (way === "managed") return path`/api/v1/channel/${kind}/byo`;
  return kind === "slack" ? `${CHANNEL}/slack/shared` : path`/api/v1/channel/${kind}/official`;
};
/** Through the makers' own bot, or through one that the cloud makes for the user. */
export type HostedWay = "official" | "managed";

/** What the cloud has to let go of. */
const cleanupTarget = openRecord({
  kind: oneOf("telegram", "discord", "slack"),
  setup_protocol: word,
  binding_mode: oneOf("shared", "managed_byo"),
  binding_id: filledText(256),
  binding_version: within(0, Number.MAX_SAFE_INTEGER),
  agent_id: filledText(400),
  agent_incarnation: word,
  device_sn: word,
  channel_id: optional(numeric),
  client_request_id: optional(word),
});
export type HostedCleanupTarget = ReadBy<typeof cleanupTarget>;
export type HostedCleanupRequest = {
  action: "cancel" | "disconnect";
  agent_id?: string;
  kind?: string;
  binding_id?: string;
  channel_id?: number;
  client_request_id?: string;
};

const NAMED = ["agent_id", "kind", "binding_id", "channel_id", "client_request_id"] as const;
const cleanupAnswer = openRecord({
  client_cleanup_handoff_v1: mapped(flag, (can) => can || undefined),
  targets: wholeList(cleanupTarget, 32),
});

/** The cloud lets go of whatever stands here, so an answer that names anything else than was asked for is none. */
const cleanupTargets = (deviceSn: string, request: HostedCleanupRequest) => (value: unknown) => {
  const told = cleanupAnswer(value);
  const isOne = request.binding_id !== undefined || request.client_request_id !== undefined;
  const isMeant = (target: HostedCleanupTarget) =>
    snMatches(target.device_sn, deviceSn) &&
    (target.kind === "slack" ? target.binding_mode === "shared" : target.setup_protocol === "official_v1") &&
    NAMED.every((name) => request[name] === undefined || request[name] === target[name]);
  return told && (!isOne || told.targets.length === 1) && told.targets.every(isMeant) ? told : undefined;
};

const agentIncarnation = openRecord({ id: word, incarnation_id: optional(matching(/^[\w-]{1,128}$/)) });

export type ManagedRequest = {
  agent_id: string;
  agent_name: string;
  client_request_id: string;
  bot_name: string;
  /** With which Slack lets others make applications for the user. */
  config_refresh_token?: string;
};
type HandOff = {
  agent_id: string;
  agent_name: string;
  client_request_id: string;
  binding_id: string;
  agent_incarnation?: string;
  telegram_rebind_v1?: true;
};

/** Channels that the cloud holds for the device's agents. All of it is asked in the user's name. */
export function createHostedChannelsDomain(core: LocalServerCore) {
  const device_sn = core.deviceSn;
  return {
    /** Tells an agent from an earlier one of the same name. Older devices don't. */
    getAgentIncarnation: async (agentId: string): Promise<string | undefined> => {
      const told = await run(core, call("GET", path`/api/v1/agent/agents/${agentId}`, { reads: agentIncarnation }));
      return told.id === agentId ? told.incarnation_id : undefined;
    },
    getHostedCapability: (kind: string, agentId: string) =>
      forwarded(
        core,
        call("GET", withQuery(`${placeOf(kind, "official")}/capability`, { agent_id: agentId }), {
          reads: hostedCapability(kind),
        }),
      ),
    /** As it came; `hostedSession` reads it. */
    getHostedStatus: (kind: string, way: HostedWay, agentId: string, bindingId: string): Promise<unknown> =>
      forwarded(
        core,
        call(
          "GET",
          withQuery(`${placeOf(kind, way)}/status`, { binding_id: bindingId, device_sn, agent_id: agentId }),
          {
            reads: (answer) => answer ?? {},
          },
        ),
      ),
    /** The device takes over what the cloud has made for it. */
    handOffDirectCreate: (kind: string, request: HandOff) =>
      forwarded(
        core,
        call("POST", path`/api/v1/channel/${kind}/official/handoff`, { body: { ...request, device_sn } }),
      ),
    /** The same request makes the same bot, however often it comes. */
    startManagedBinding: (kind: string, request: ManagedRequest) => {
      const { config_refresh_token: token } = request;
      const body = { ...request, ...(token && { config_token: token }), device_sn };
      const place = kind === "slack" ? "config-create" : "start-binding";
      const described = call("POST", `${placeOf(kind, "managed")}/${place}`, { body, reads: managedCreation });
      return forwarded(core, { ...described, ...keyed() });
    },
    submitSlackManagedAppToken: (request: { binding_id: string; agent_id: string; app_token: string }) =>
      forwarded(core, call("POST", `${CHANNEL}/slack/byo/app-token`, { body: { ...request, device_sn } })),
    /** By its binding, or by the request when nobody has heard what became of that. */
    cancelManagedBinding: (
      kind: string,
      request: { binding_id?: string | undefined; client_request_id: string; agent_id: string },
    ) => {
      const place = kind === "slack" ? "disconnect" : "cancel";
      const body = { ...request, binding_mode: "managed_byo" };
      return forwarded(core, call("POST", `${placeOf(kind, "managed")}/${place}`, { body }));
    },
    prepareHostedCleanup: (request: HostedCleanupRequest) =>
      forwarded(
        core,
        call("POST", `${CHANNEL}/hosted/cleanup`, {
          body: request,
          reads: cleanupTargets(device_sn, request),
        }),
      ),
    completeHostedCleanup: (targets: readonly HostedCleanupTarget[], results: unknown) =>
      forwarded(
        core,
        call("POST", `${CHANNEL}/hosted/cleanup/complete`, { body: { targets, results }, reads: hostedCleanupEnd }),
      ),
  };
}
