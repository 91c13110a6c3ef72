import { constants } from "node:fs";
import { access, realpath, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { isAbsolute, normalize, parse, sep } from "node:path";
import { trimEnd } from "#shared/trim-end.ts";
import { isWithin } from "../../files/is-within.ts";
import { AGENTS, type AgentHome, type AgentId } from "./agents.ts";
import { errnoOf, scanSessions, type SessionScan } from "./scan.ts";
import { isAgentSession, sessionVersion } from "./session-head.ts";

export type Failure = { code: string; path?: string; errno?: string };
export type DataDirCheck = { ok: true; path: string } | ({ ok: false } & Failure);
export type Detection = {
  agent: AgentId;
  detected: boolean;
  dataDir: { displayPath: string; custom: boolean };
  failure?: Failure;
  counts?: { sessions: number; projects?: number; capped?: true };
  version?: string;
};

const CODES: Record<string, string> = {
  ENOENT: "NOT_FOUND",
  ENOTDIR: "NOT_A_DIRECTORY",
  EACCES: "NO_PERMISSION",
  EPERM: "FORBIDDEN",
};
const codeOf = (errno: string) => CODES[errno] ?? "IO_ERROR";

/** A path as the user knows it, without the name of their own folder. */
export function displayPath(value: string, home = homedir()): string {
  if (value === home) return "~";
  return value.startsWith(home + sep) ? `~${value.slice(home.length)}` : value;
}

const failureOf = (path: string, errno: string): Failure => ({ code: codeOf(errno), path: displayPath(path), errno });

/** Whether one of the first sessions really is this agent's. */
async function isSignedBy(agent: AgentId, { samples }: SessionScan): Promise<boolean> {
  for (const sample of samples) if (await isAgentSession(agent, sample)) return true;
  return false;
}

/** Checks a folder that the user has typed. Nothing is written there. */
export async function validateDataDir(agent: AgentId, candidate: unknown): Promise<DataDirCheck> {
  if (typeof candidate !== "string" || !candidate.trim() || candidate.includes("\0") || candidate.length > 4096)
    return { ok: false, code: "INVALID_PATH" };
  // Explorer copies a path with quotation marks.
  const plain = candidate.trim().replace(/^"(.*)"$/, "$1");
  const typed = normalize(plain.replace(/^~(?=$|[\\/])/, () => homedir()));
  const path = typed === parse(typed).root ? typed : trimEnd(typed, "\\/");
  const shown = displayPath(path);
  if (!isAbsolute(path)) return { ok: false, code: "INVALID_PATH", path: shown };
  let real: string;
  try {
    real = await realpath(path);
    if (!(await stat(real)).isDirectory()) return { ok: false, code: "NOT_A_DIRECTORY", path: shown };
    await access(real, constants.R_OK | constants.X_OK);
  } catch (error) {
    return { ok: false, ...failureOf(path, errnoOf(error)) };
  }
  const home = await realpath(homedir()).catch(() => homedir());
  if (real === parse(real).root || isWithin(real, home)) return { ok: false, code: "TOO_BROAD", path: shown };

  const scan = await scanSessions(agent, real);
  if (scan.unreadable && !scan.sessions)
    return { ok: false, ...failureOf(scan.unreadable.path, scan.unreadable.errno) };
  if (await isSignedBy(agent, scan)) return { ok: true, path };
  for (const other of AGENTS)
    if (other !== agent && (await isSignedBy(other, await scanSessions(other, real))))
      return { ok: false, code: "WRONG_AGENT", path: shown };
  return { ok: false, code: "NOT_AGENT_DATA", path: shown };
}

/** What there is of an agent on this computer. */
export async function detectAgent(agent: AgentId, { path, origin }: AgentHome): Promise<Detection> {
  const custom = origin === "custom";
  const found = { agent, detected: false, dataDir: { displayPath: displayPath(path), custom } };
  try {
    if (!(await stat(path)).isDirectory())
      return { ...found, failure: { code: "NOT_A_DIRECTORY", path: displayPath(path) } };
  } catch (error) {
    const errno = errnoOf(error);
    // Nobody misses an agent that was never installed.
    return errno === "ENOENT" && !custom ? found : { ...found, failure: failureOf(path, errno) };
  }
  const scan = await scanSessions(agent, path);
  if (scan.unreadable)
    return { ...found, detected: scan.sessions > 0, failure: failureOf(scan.unreadable.path, scan.unreadable.errno) };
  if (!scan.sessions)
    return custom ? { ...found, failure: { code: "NOT_AGENT_DATA", path: displayPath(path) } } : found;
  const { sessions, projects, capped, newest } = scan;
  const version = newest ? await sessionVersion(agent, newest) : undefined;
  const counts = { sessions, ...(agent === "claude_code" && { projects }), ...(capped && { capped: true as const }) };
  return { ...found, detected: true, counts, ...(version !== undefined && { version }) };
}
