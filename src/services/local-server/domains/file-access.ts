import { constant, flag, listOrNull, matching, oneOf, record, text, type ReadBy } from "#shared/readers.ts";
import type { LocalServerCore } from "../core.ts";
import { call, path, run } from "../device-call.ts";
import { absoluteDevicePath, isAbsoluteDevicePath } from "./device-paths.ts";
import { requireContract } from "./file-search.ts";

const BOOKMARKS = "file.bookmarks.v1";
const ACCESS = "file.path-access.v1";

const bookmark = record({
  contract_version: constant(1),
  path: absoluteDevicePath,
  kind: text(32),
  bookmarked: flag,
});

/** `kind` is what the caller takes the path for; the device has to agree. */
export async function setFileBookmark(
  core: LocalServerCore,
  path: string,
  kind: "file" | "directory",
  bookmarked: boolean,
): Promise<void> {
  const normalized = core.normalizeNasPath(path);
  if (!isAbsoluteDevicePath(normalized)) throw new Error("invalid file bookmark path");
  await requireContract(core, BOOKMARKS);
  const change = call(bookmarked ? "PUT" : "DELETE", "/api/v1/file/bookmarks", {
    body: { contract_version: 1, path: normalized },
    requiredContract: BOOKMARKS,
    unreadable: "invalid file bookmark response",
    reads: (answer) => {
      const read = bookmark(answer);
      return read?.path === normalized && read.kind === kind && read.bookmarked === bookmarked ? read : undefined;
    },
  });
  await run(core, change);
}

const agent = matching(/^[A-Za-z0-9][\w.:-]*$/, 128);
export type PathScope = "file" | "path" | "subtree";
type ForAgent = { agentId?: string | undefined };

/** Lets agents use a file or folder; without an agent named, all of them. */
export async function grantPermission(
  core: LocalServerCore,
  path: string,
  scope: PathScope = "subtree",
  { agentId }: ForAgent = {},
): Promise<void> {
  if (!["file", "path", "subtree"].includes(scope)) throw new Error("invalid path access scope");
  const normalized = core.normalizeNasPath(path);
  if (await setAccessRule(core, normalized, scope === "subtree" ? scope : "path", "allow", agentId)) return;
  await run(core, call("POST", "/api/v1/file/permissions/grant", { body: { path: normalized, scope } }));
}

export async function denyPermission(core: LocalServerCore, path: string, { agentId }: ForAgent = {}): Promise<void> {
  const normalized = core.normalizeNasPath(path);
  if (await setAccessRule(core, normalized, "subtree", "deny", agentId)) return;
  await run(core, call("POST", "/api/v1/file/permissions/deny", { body: { path: normalized } }));
}

/** False when the device has no rules for single agents. */
async function setAccessRule(
  core: LocalServerCore,
  path: string,
  scope: "path" | "subtree",
  effect: "allow" | "deny",
  agent_id: string | undefined,
): Promise<boolean> {
  if (agent_id === undefined || !(await core.supportsReplacementContract(ACCESS))) return false;
  if (!isAbsoluteDevicePath(path) || !agent(agent_id)) throw new Error("invalid path access request");
  await writeRule(core, { agent_id, path, scope, effect }, ACCESS);
  return true;
}

type Rule = { agent_id: string; path: string; scope: "path" | "subtree"; effect: "allow" | "deny" };

async function writeRule(core: LocalServerCore, rule: Rule, requiredContract?: string): Promise<void> {
  const echo = record({
    contract_version: constant(1),
    agent_id: constant(rule.agent_id),
    path: constant(rule.path),
    scope: constant(rule.scope),
    effect: constant(rule.effect),
    persistent: constant(true),
  });
  const change = call("PUT", "/api/v1/file/access-rules", {
    body: { contract_version: 1, ...rule },
    ...(requiredContract && { requiredContract }),
    unreadable: "invalid path access response",
    reads: echo,
  });
  await run(core, change);
}

const accessRule = record({
  path: absoluteDevicePath,
  scope: oneOf("path", "subtree"),
  effect: oneOf("allow", "deny"),
});
/** What the user has decided about one file or folder for one agent. */
export type AgentAccessRule = ReadBy<typeof accessRule>;
const accessRules = record({ rules: listOrNull(accessRule, 10_000) });

/** Only devices that have rules for single agents know this address. */
export const getAgentAccessRules = async (core: LocalServerCore, agentId: string): Promise<AgentAccessRule[]> =>
  (await run(core, call("GET", path`/api/v1/file/access-rules?agent_id=${agentId}`, { reads: accessRules }))).rules;

/** For a device that has answered with its rules. */
export async function setAgentAccessRule(core: LocalServerCore, agentId: string, rule: AgentAccessRule): Promise<void> {
  const normalized = core.normalizeNasPath(rule.path);
  if (!isAbsoluteDevicePath(normalized) || !agent(agentId)) throw new Error("invalid path access request");
  await writeRule(core, { ...rule, agent_id: agentId, path: normalized });
}
