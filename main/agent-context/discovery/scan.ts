import type { Dirent } from "node:fs";
import { lstat, readdir, stat } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { type AgentId, ROOMS } from "./agents.ts";
import { matchSession, shouldDescendInto } from "./match.ts";

export type Unreadable = { path: string; errno: string };
export type SessionScan = {
  sessions: number;
  projects: number;
  /** There are more; nobody waits until all are counted. */
  capped: boolean;
  samples: string[];
  newest: string | null;
  unreadable: Unreadable | null;
  rootFound: boolean;
};

const MOST_ENTRIES = 50_000;
const BUDGET_MS = 2000;
const MOST_SAMPLES = 5;
const MOST_FOLDERS = 500;
const MOST_FILES = 200;

export const errnoOf = (error: unknown): string => (error as NodeJS.ErrnoException).code ?? "UNKNOWN";
const isAbsent = (errno: string) => errno === "ENOENT" || errno === "ENOTDIR";

/** Counts the sessions without opening any of them. */
export async function scanSessions(agent: AgentId, home: string, budgetMs = BUDGET_MS): Promise<SessionScan> {
  const scan: SessionScan = {
    sessions: 0,
    projects: 0,
    capped: false,
    samples: [],
    newest: null,
    unreadable: null,
    rootFound: false,
  };
  const unreadable = (path: string, error: unknown) => {
    const errno = errnoOf(error);
    if (!isAbsent(errno)) scan.unreadable ??= { path, errno };
  };
  const work: string[] = [];
  for (const root of ROOMS[agent].sessionRoots.toReversed()) {
    const path = join(home, root);
    const found = await lstat(path).catch((error: unknown) => unreadable(path, error));
    if (!found?.isDirectory()) continue;
    scan.rootFound = true;
    work.push(path);
  }
  const end = performance.now() + budgetMs;
  const folders: string[] = [];
  let seen = 0;
  for (let folder = work.pop(); folder !== undefined && !scan.capped; folder = work.pop()) {
    let entries: Dirent[];
    try {
      entries = await readdir(folder, { withFileTypes: true });
    } catch (error) {
      unreadable(folder, error);
      continue;
    }
    let here = 0;
    for (const entry of entries) {
      if (++seen > MOST_ENTRIES || performance.now() > end) {
        scan.capped = true;
        break;
      }
      const path = join(folder, entry.name);
      const parts = relative(home, path).split(sep);
      if (entry.isDirectory() && shouldDescendInto(agent, parts)) work.push(path);
      else if (entry.isFile() && matchSession(agent, parts)) {
        here++;
        if (scan.samples.length < MOST_SAMPLES) scan.samples.push(path);
      }
    }
    if (!here) continue;
    scan.sessions += here;
    if (agent === "claude_code") scan.projects++;
    folders.push(folder);
  }
  scan.newest = await newestSession(agent, folders);
  return scan;
}

async function latest(paths: readonly string[]): Promise<string | undefined> {
  let newest: { path: string; at: number } | undefined;
  for (const path of paths) {
    const at = await stat(path).then(
      ({ mtimeMs }) => mtimeMs,
      () => undefined,
    );
    if (at !== undefined && (!newest || at > newest.at)) newest = { path, at };
  }
  return newest?.path;
}

/** The last one, told by names where those are dates, else by the times of few enough files. */
export async function newestSession(agent: AgentId, folders: readonly string[]): Promise<string | null> {
  const folder =
    agent === "codex" ? folders.toSorted().at(-1) : ((await latest(folders.slice(0, MOST_FOLDERS))) ?? folders[0]);
  if (folder === undefined) return null;
  const names = (await readdir(folder).catch(() => [])).filter((name) => /\.jsonl$/i.test(name));
  const files = names.map((name) => join(folder, name));
  return (agent === "codex" ? files.toSorted().at(-1) : await latest(files.slice(0, MOST_FILES))) ?? null;
}
