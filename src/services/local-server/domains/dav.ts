import { numeric, flag, isRecord, list, mapped, openRecord, optional, text } from "#shared/readers.ts";
import type { LocalServerCore } from "../core.ts";
import { call, type CallLimits, domain, path, run } from "../device-call.ts";
import { keyed } from "./keyed.ts";
import { ifTold, numberOrName } from "./readers.ts";

const service = openRecord({ enabled: optional(flag), running: optional(flag) });
const credential = openRecord({ id: numberOrName, label: optional(text(200)), last_used_at: optional(numeric) });
/** Alone, or within a record. */
const credentials = mapped(
  (answer: unknown) => (isRecord(answer) ? (answer["credentials"] ?? answer["items"] ?? []) : (answer ?? [])),
  list(credential),
);
const access = openRecord({
  level: optional(text(32)),
  persisted_but_running_instance_unchanged: optional(flag),
});
export type DataAccessLevel = "off" | "read" | "write";

export type TunnelGrant = { token: string; slug: string; base_url: string };
type ReadLimits = CallLimits & { retryUnavailable?: boolean | undefined };
type NewCredential = CallLimits & {
  purpose?: string | undefined;
  /** The caller's last step before the device makes the password. */
  beforeDispatch?: (() => unknown) | undefined;
};

const DAV = "/api/v1/dav";
const accessPath = (agentId: string) => path`/api/v1/agent/agents/${agentId}/data-access`;

const calls = domain({
  getDavState: (limits: ReadLimits = {}) => call("GET", `${DAV}/state`, { ...limits, reads: service }),
  setDavState: (
    enabled: boolean,
    { onlyIfNotUserDisabled, ...limits }: CallLimits & { onlyIfNotUserDisabled?: boolean } = {},
  ) =>
    call("PUT", `${DAV}/state`, {
      ...limits,
      body: { enabled, ...(onlyIfNotUserDisabled && { only_if_not_user_disabled: true }) },
      reads: ifTold(service),
    }),
  listDavCredentials: (limits: ReadLimits = {}) => call("GET", `${DAV}/credentials`, { ...limits, reads: credentials }),
  revokeDavCredential: (id: string | number, limits: CallLimits = {}) =>
    call("DELETE", DAV + path`/credentials/${id}`, limits),
  getAgentDataAccess: (agentId: string, source = "obsidian", limits: CallLimits = {}) =>
    call("GET", accessPath(agentId) + path`?source=${source}`, { ...limits, reads: access }),
  setAgentDataAccess: (agentId: string, level: DataAccessLevel, source = "obsidian", limits: CallLimits = {}) =>
    call("PUT", accessPath(agentId), { ...limits, body: { source, level }, reads: ifTold(access) }),
  getTunnelState: (limits: CallLimits = {}) => call("GET", `${DAV}/tunnel`, { ...limits, reads: service }),
  setTunnelState: (
    enabled: boolean,
    grant?: TunnelGrant,
    region?: string,
    { reuseCurrentGrant, ...limits }: CallLimits & { reuseCurrentGrant?: boolean } = {},
  ) =>
    call("PUT", `${DAV}/tunnel`, {
      ...limits,
      body: {
        enabled,
        token: grant?.token ?? "",
        slug: grant?.slug ?? "",
        base_url: grant?.base_url ?? "",
        region: region ?? "",
        reuse_current_grant: reuseCurrentGrant === true,
      },
      reads: ifTold(service),
    }),
});

/** The device's files as a network folder, and who may use it. */
export const createDavDomain = (core: LocalServerCore) => ({
  ...calls(core),
  createDavCredential: async (
    label = "",
    password = "",
    { purpose, beforeDispatch, ...limits }: NewCredential = {},
  ) => {
    await core.ensureAuth({ timeoutMs: limits.timeoutMs });
    await beforeDispatch?.();
    const body = { label, password, purpose };
    return run(core, call("POST", `${DAV}/credentials`, { ...limits, ...keyed(), body, reads: openRecord({}) }));
  },
});
