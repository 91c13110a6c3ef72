import type { PlatformPath } from "node:path";
import { posix, win32 } from "node:path";
import { isOneOf, isRecord } from "#shared/readers.ts";
import { invalidRequest, type PowerShellTaskRequest } from "./request.ts";

export const COMPUTER_ACTIONS = [
  "shell",
  "files.list",
  "files.search",
  "files.read",
  "files.send",
  "files.delete",
  "files.create",
  "files.write",
] as const;
export type ComputerAction = (typeof COMPUTER_ACTIONS)[number];

export type ComputerEnvironment = {
  platform: string;
  home: string;
  desktop: string;
  /** What this application knows of rights; no agent changes anything there. */
  controlRoot: string;
};

type Arguments = {
  path?: string;
  limit?: number;
  after?: string;
  query?: string;
  max_depth?: number;
  offset?: number;
  length?: number;
  recipient?: string;
  url?: string;
  content?: string;
};
export type ComputerTaskPayload = { policy: 2; action: ComputerAction; arguments: Arguments; script?: string };

const CONTROL = /\p{Cc}/u;
const DEVICES = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;

export const rulesOf = (platform: string): PlatformPath => (platform === "win32" ? win32 : posix);

/** A path of this computer's own disks, written so that it can mean nothing else. */
export function localComputerPath(raw: unknown, environment: ComputerEnvironment): string {
  const { platform, home, desktop } = environment;
  const rules = rulesOf(platform);
  const path = raw === "desktop:" ? desktop : raw === "home:" ? home : raw;
  if (typeof path !== "string" || path.length > 4096 || CONTROL.test(path)) throw invalidRequest();
  if (!rules.isAbsolute(path) || /^(\\\\|\/\/)/.test(path)) throw invalidRequest();
  if (platform === "win32") {
    if (!/^[A-Za-z]:[\\/]/.test(path)) throw invalidRequest();
    const segments = path.slice(3).split(/[\\/]/).filter(Boolean);
    if (segments.some((name) => /:|[. ]$|~\d/.test(name) || DEVICES.test(name))) throw invalidRequest();
  }
  return rules.normalize(path);
}

type Rule = (value: unknown, environment: ComputerEnvironment) => string | number | undefined;
const text =
  (most: number, isNeeded = true): Rule =>
  (value) => {
    if (value === undefined && !isNeeded) return undefined;
    if (typeof value !== "string" || value.length > most || CONTROL.test(value)) throw invalidRequest();
    return value;
  };
const whole =
  (usual: number, least: number, most: number): Rule =>
  (value = usual) => {
    if (!Number.isSafeInteger(value) || (value as number) < least || (value as number) > most) throw invalidRequest();
    return value as number;
  };
const path =
  (usual?: string): Rule =>
  (value = usual, environment) =>
    localComputerPath(value, environment);
const content: Rule = (value) => {
  if (typeof value !== "string" || Buffer.byteLength(value) > 8192) throw invalidRequest();
  return value;
};
const address: Rule = (value) => {
  if (typeof value !== "string" || value.length > 2048 || !URL.canParse(value)) throw invalidRequest();
  const { protocol, username, password, hash, href } = new URL(value);
  if (protocol !== "https:" || username || password || hash || value.includes("#")) throw invalidRequest();
  return href;
};

const RULES: Record<ComputerAction, Record<string, Rule>> = {
  shell: {},
  "files.list": { path: path("desktop:"), limit: whole(50, 1, 100), after: text(1024, false) },
  "files.search": {
    path: path("home:"),
    query: text(256),
    limit: whole(50, 1, 100),
    max_depth: whole(8, 0, 12),
  },
  "files.read": { path: path(), offset: whole(0, 0, Number.MAX_SAFE_INTEGER), length: whole(8192, 1, 8192) },
  "files.send": { path: path(), recipient: text(256), url: address },
  "files.delete": { path: path() },
  "files.create": { path: path(), content },
  "files.write": { path: path(), content },
};
const NAMES = ["task_id", "action", "arguments", "script", "cwd", "timeout_ms", "expires_at"];

/** What an agent asks for, with everything in it checked and nothing left to be guessed. */
export function normalizeComputerRequest(
  raw: unknown,
  session: string,
  environment: ComputerEnvironment,
): { payload: ComputerTaskPayload; request: PowerShellTaskRequest } {
  if (!isRecord(raw) || Object.keys(raw).some((name) => !NAMES.includes(name))) throw invalidRequest();
  const { action = "shell", arguments: given = {}, script, cwd = "home:", timeout_ms = 30_000 } = raw;
  if (!isOneOf(COMPUTER_ACTIONS, action) || !isRecord(given)) throw invalidRequest();
  const rules = RULES[action];
  if (Object.keys(given).some((name) => !Object.hasOwn(rules, name))) throw invalidRequest();
  if (action === "shell" ? typeof script !== "string" || Buffer.byteLength(script) > 16_384 : script !== undefined)
    throw invalidRequest();
  const read = Object.entries(rules).map(
    ([name, rule]) => [name, rule(given[name] ?? undefined, environment)] as const,
  );
  const payload: ComputerTaskPayload = {
    policy: 2,
    action,
    arguments: Object.fromEntries(read.filter(([, value]) => value !== undefined)),
    ...(typeof script === "string" && { script }),
  };
  const request = {
    task_id: raw["task_id"],
    session_id: session,
    script: JSON.stringify(payload),
    cwd: localComputerPath(cwd, environment),
    timeout_ms,
    expires_at: raw["expires_at"],
  };
  // The host checks these fields once more, before anything is remembered.
  return { payload, request: request as PowerShellTaskRequest };
}
