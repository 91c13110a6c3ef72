import { open } from "node:fs/promises";
import { isRecord } from "#shared/readers.ts";
import { READ_PLAIN } from "../masking/scrub-config.ts";
import { unpacked } from "../packed-session.ts";
import type { AgentId } from "./agents.ts";
import { isClaudeProjectExcluded, isClaudeProjectOf, isPathExcluded } from "./match.ts";

/** What the first lines of a session say of it. */

const HEAD = 65_536;
const VERSION_LINES = 50;
const CWD_LINES = 50;
const VERSION = /^[A-Za-z0-9][\w.+-]{0,31}$/;

async function readHead(path: string, isPacked: boolean): Promise<Buffer> {
  await using file = await open(path, READ_PLAIN);
  if (!isPacked) {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD), 0, HEAD, 0);
    return buffer.subarray(0, bytesRead);
  }
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of unpacked(file)) {
    chunks.push(chunk);
    length += chunk.length;
    if (length >= HEAD) break;
  }
  return Buffer.concat(chunks).subarray(0, HEAD);
}

function parsed(line: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(line);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** Where a line of a session says that it was at work. */
function cwdIn(line: string): string | undefined {
  const record = parsed(line);
  if (record) {
    const { payload, cwd } = record;
    const told = (isRecord(payload) ? payload["cwd"] : undefined) ?? cwd;
    return typeof told === "string" && told ? told : undefined;
  }
  // The line is longer than what was read.
  const written = /"cwd"\s{0,8}:\s{0,8}("(?:[^"\\]|\\.){1,8192}")/.exec(line)?.[1];
  try {
    return (written && (JSON.parse(written) as string)) || undefined;
  } catch {
    return undefined;
  }
}

/** Where the session was at work; undefined when it doesn't say, null when it can't be read. */
export async function readSessionCwd(path: string, kind: "jsonl" | "zst"): Promise<string | undefined | null> {
  try {
    const [line = ""] = (await readHead(path, kind === "zst")).toString("utf8").split("\n", 1);
    return cwdIn(line);
  } catch {
    return null;
  }
}

/**
 * "/w/shop/old" and "/w/shop-old" have the same name as projects, so a session that says where it was held is judged by
 * that. Any other stays here with its name.
 */
export async function isClaudeSessionExcluded(
  path: string,
  project: string,
  excludedPaths: readonly string[],
): Promise<boolean> {
  if (!isClaudeProjectExcluded(project, excludedPaths)) return false;
  const told = (await readHeadLines(path, CWD_LINES)).map(cwdIn);
  const cwd = told.find((one) => one !== undefined && isClaudeProjectOf(project, one));
  return cwd === undefined || isPathExcluded(cwd, excludedPaths);
}

export async function readHeadLines(path: string, maxLines: number): Promise<string[]> {
  try {
    return (await readHead(path, false)).toString("utf8").split("\n", maxLines);
  } catch {
    return [];
  }
}

const isClaudeRecord = ({ type, sessionId, uuid, leafUuid, message }: Record<string, unknown>) =>
  typeof type === "string" &&
  [sessionId, uuid, leafUuid].some((id) => typeof id === "string") &&
  type !== "session_meta" &&
  (isRecord(message) || typeof sessionId === "string" || type === "summary");

const isCodexHead = ({ type, payload, id, timestamp, cwd }: Record<string, unknown>) =>
  type === "session_meta"
    ? isRecord(payload)
    : typeof id === "string" && typeof (timestamp ?? cwd) === "string" && !type;

/** Whether a file's first lines are those of such a session. */
export async function isAgentSession(agent: AgentId, path: string): Promise<boolean> {
  if (/\.zst$/i.test(path)) return agent === "codex";
  const records = (await readHeadLines(path, 8)).map(parsed).filter((record) => record !== undefined);
  const [first] = records;
  return agent === "claude_code" ? records.some(isClaudeRecord) : first !== undefined && isCodexHead(first);
}

export async function sessionVersion(agent: AgentId, path: string): Promise<string | undefined> {
  const fits = (value: unknown) => (typeof value === "string" && VERSION.test(value) ? value : undefined);
  for (const line of await readHeadLines(path, VERSION_LINES)) {
    const record = parsed(line);
    if (!record) continue;
    const { payload, version } = record;
    if (agent === "codex")
      return fits((isRecord(payload) ? payload["cli_version"] : undefined) ?? record["cli_version"]);
    if (fits(version)) return fits(version);
  }
  return undefined;
}
