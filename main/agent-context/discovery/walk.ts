import { lstat, readdir, realpath } from "node:fs/promises";
import { join } from "node:path";
import { isBelow } from "../../files/is-within.ts";
import { sanitizedConfigSize } from "../masking/scrub-config.ts";
import { type AgentId, syncConfigKind } from "./agents.ts";
import { isPathExcluded, isValidRel, matchSession, matchSyncFile, shouldDescendInto } from "./match.ts";
import { isClaudeSessionExcluded, readSessionCwd } from "./session-head.ts";

/** One file that can be imported, as it will be sent: unpacked, and settings without their secrets. */
export type WalkEntry = { rel: string; path: string; size: number; mtime: number };
export type WalkStatistics = {
  symlinks: number;
  excluded: number;
  duplicates: number;
  /** Sessions of projects that the user wants to stay here. */
  ofProjects: number;
};
type Frame = { dir: string; parts: string[]; depth: number };

export type WalkOptions = {
  excludedPaths?: readonly string[];
  /** The agent is connected, so its settings, skills, memories and rules come, too. */
  withContext?: boolean;
  /** Nothing but these files. */
  only?: ReadonlySet<string>;
  /** How long a packed session is once it is unpacked; null when nobody can tell. */
  zstSize: (path: string, stat: { size: number; mtimeMs: number }) => Promise<number | null>;
  onFailure?: (path: string, error: unknown) => void;
  statistics?: WalkStatistics;
};

const MOST_DEPTH = 12;

/** Everything of an agent's folder that may be imported. What can't be read is told and passed over. */
export async function* walkWhitelist(agent: AgentId, home: string, options: WalkOptions): AsyncGenerator<WalkEntry> {
  const { onFailure = () => {} } = options;
  const root = await realpath(home);
  const work: Frame[] = [{ dir: home, parts: [], depth: 0 }];
  for (let frame = work.pop(); frame; frame = work.pop()) {
    const { dir } = frame;
    const names = await readdir(dir).catch((error: unknown): string[] => {
      onFailure(dir, error);
      return [];
    });
    for (const name of names.toSorted()) {
      const path = join(dir, name);
      try {
        const found = await classify(agent, root, frame, name, options);
        if (found && "dir" in found) work.push(found);
        else if (found) yield found;
      } catch (error) {
        onFailure(path, error);
      }
    }
  }
}

async function classify(
  agent: AgentId,
  root: string,
  { dir, parts: above, depth }: Frame,
  name: string,
  { excludedPaths = [], withContext = false, only, zstSize, statistics }: WalkOptions,
): Promise<WalkEntry | Frame | undefined> {
  const leaveOut = (why: keyof WalkStatistics): undefined => {
    if (statistics) statistics[why]++;
    return undefined;
  };
  const path = join(dir, name);
  const parts = [...above, name];
  const found = await lstat(path);
  // A link could lead anywhere.
  if (found.isSymbolicLink()) return leaveOut("symlinks");
  if (found.isDirectory()) {
    if (!shouldDescendInto(agent, parts) || depth >= MOST_DEPTH) return leaveOut("excluded");
    return isBelow(root, await realpath(path)) ? { dir: path, parts, depth: depth + 1 } : leaveOut("excluded");
  }
  if (only && !only.has(path)) return undefined;
  const match = found.isFile() && (withContext ? matchSyncFile : matchSession)(agent, parts);
  if (!match || !isValidRel(match.rel)) return leaveOut("excluded");
  const { rel, kind, project } = match;
  if (project !== undefined && (await isClaudeSessionExcluded(path, project, excludedPaths)))
    return leaveOut("ofProjects");
  if (kind === "zst") {
    const plain = await lstat(path.slice(0, -".zst".length)).catch(() => undefined);
    if (plain?.isFile()) return leaveOut("duplicates");
  }
  if (agent === "codex" && excludedPaths.length && (kind === "jsonl" || kind === "zst")) {
    const cwd = await readSessionCwd(path, kind);
    // One that can't be read might belong to a project that stays here.
    if (cwd === null || (cwd !== undefined && isPathExcluded(cwd, excludedPaths))) return leaveOut("ofProjects");
  }
  if (!isBelow(root, await realpath(path))) return leaveOut("excluded");
  const config = kind === "config" ? syncConfigKind(agent, rel) : undefined;
  let size: number | null = found.size;
  if (kind === "zst") size = await zstSize(path, found);
  if (kind === "config") size = config ? await sanitizedConfigSize(path, config, found) : null;
  if (size === null) return leaveOut("excluded");
  return { rel, path, size, mtime: Math.floor(found.mtimeMs / 1000) };
}
