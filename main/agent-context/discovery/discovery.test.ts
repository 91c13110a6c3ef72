import { mkdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { claudeHome, codexHome, type SampleHome } from "#sim/agents/homes.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import type { AgentId } from "./agents.ts";
import { detectAgent, displayPath, validateDataDir } from "./data-folder.ts";
import { isPathExcluded, isValidRel, matchSession, shouldDescendInto } from "./match.ts";
import { scanSessions } from "./scan.ts";
import { isAgentSession, sessionVersion } from "./session-head.ts";
import { type WalkEntry, type WalkOptions, walkWhitelist } from "./walk.ts";

/** Few users of Windows may make any. */
const hasLinks = process.platform !== "win32";
const UUID = "0a1b2c3d-0a1b-0a1b-0a1b-0a1b2c3d4e5f";

async function walked(agent: AgentId, { path }: SampleHome, options: Partial<WalkOptions> = {}) {
  const statistics = { symlinks: 0, excluded: 0, duplicates: 0, ofProjects: 0 };
  const entries: WalkEntry[] = [];
  const walk = walkWhitelist(agent, path, { zstSize: () => Promise.resolve(1234), statistics, ...options });
  for await (const entry of walk) entries.push(entry);
  return { statistics, entries, rels: entries.map(({ rel }) => rel).toSorted() };
}

test("the sessions of both agents are counted, with their projects and versions", async () => {
  const [claude, codex] = [claudeHome(temporaryFolder()), codexHome(temporaryFolder())];
  expect(await detectAgent("claude_code", { path: claude.path, origin: "default" })).toEqual({
    agent: "claude_code",
    detected: true,
    dataDir: { displayPath: displayPath(claude.path), custom: false },
    counts: { sessions: 4, projects: 3 },
    version: "2.1.0-beta",
  });
  expect(await detectAgent("codex", { path: codex.path, origin: "custom" })).toEqual({
    agent: "codex",
    detected: true,
    dataDir: { displayPath: displayPath(codex.path), custom: true },
    // Nothing is opened for the count, so the one that is there twice counts twice.
    counts: { sessions: 5 },
    version: "0.98.0",
  });
  expect(await scanSessions("claude_code", claude.path, -1)).toMatchObject({ capped: true, sessions: 0 });
});

test("the walk finds each session once, follows no link and opens no other folder", async () => {
  const [claude, codex] = [claudeHome(temporaryFolder()), codexHome(temporaryFolder())];
  const fromClaude = await walked("claude_code", claude);
  expect(fromClaude.rels).toEqual(claude.sessions.toSorted());
  expect(fromClaude.statistics).toMatchObject({ symlinks: hasLinks ? 2 : 0, duplicates: 0 });
  const fromCodex = await walked("codex", codex);
  expect(fromCodex.rels).toEqual(codex.sessions.toSorted());
  expect(fromCodex.statistics).toMatchObject({ duplicates: 1 });
  expect(fromCodex.entries.find(({ path }) => path.endsWith(".zst"))).toMatchObject({ size: 1234 });
  // One that becomes too large, or can't be unpacked, stays here.
  const noSize = await walked("codex", codex, { zstSize: () => Promise.resolve(null) });
  expect(noSize.rels).toHaveLength(3);
});

test("a connected agent brings its settings, skills, memories and rules, but none of its keys", async () => {
  const [claude, codex] = [claudeHome(temporaryFolder()), codexHome(temporaryFolder())];
  const withContext = { withContext: true };
  expect((await walked("claude_code", claude, withContext)).rels).toEqual(
    [...claude.sessions, ...claude.context].toSorted(),
  );
  expect((await walked("codex", codex, withContext)).rels).toEqual([...codex.sessions, ...codex.context].toSorted());
});

test("sessions of excluded projects stay here", async () => {
  const [claude, codex] = [claudeHome(temporaryFolder()), codexHome(temporaryFolder())];
  // It could have been held in "/w/kitchen/new", for all that it says.
  const silent = join(claude.path, `projects/-w-kitchen-new/${UUID}.jsonl`);
  mkdirSync(dirname(silent));
  writeFileSync(silent, '{"type":"user"}\n');
  const { rels } = await walked("claude_code", claude, { excludedPaths: ["/w/kitchen"] });
  const others = ["-w-kitchen-old/", "-w-garden/"];
  expect(rels).toEqual(claude.sessions.filter((rel) => others.some((name) => rel.includes(name))).toSorted());
  const [inside, ...outside] = codex.sessions;
  expect(inside).toContain("2026-11-02");
  expect((await walked("codex", codex, { excludedPaths: ["/w/a"] })).rels).toEqual(outside.toSorted());
});

test("a project is excluded however its accents are written", async () => {
  const [one, two] = ["/w/caf\u00e9", "/w/cafe\u0301"];
  const home = claudeHome(temporaryFolder());
  const sessions = [
    ["-w-caf-", one],
    ["-w-cafe-", two],
    ["-w-cafe", "/w/cafe"],
  ].map(([project, cwd]) => {
    const rel = `projects/${project}/${UUID}.jsonl`;
    mkdirSync(dirname(join(home.path, rel)));
    writeFileSync(join(home.path, rel), `${JSON.stringify({ type: "user", cwd })}\n`);
    return rel;
  });
  for (const excluded of [one, two]) {
    expect(isPathExcluded(`${one}/menu`, [excluded])).toBe(true);
    const { rels } = await walked("claude_code", home, { excludedPaths: [excluded] });
    expect(rels.filter((rel) => sessions.includes(rel))).toEqual(sessions.slice(2));
  }
});

test("the folder of an agent is told from all others", async () => {
  const [claude, codex, empty] = [claudeHome(temporaryFolder()), codexHome(temporaryFolder()), temporaryFolder()];
  const link = join(temporaryFolder(), "link");
  if (hasLinks) symlinkSync(claude.path, link);
  const file = join(empty, "file");
  writeFileSync(file, "");
  const check = async (agent: AgentId, path: unknown) => {
    const result = await validateDataDir(agent, path);
    return result.ok ? result.path : result.code;
  };
  expect(await check("claude_code", `  ${claude.path}/ `)).toBe(claude.path);
  if (hasLinks) expect(await check("claude_code", link)).toBe(link);
  expect(await check("codex", codex.path)).toBe(codex.path);
  expect(await check("codex", claude.path)).toBe("WRONG_AGENT");
  expect(await check("codex", empty)).toBe("NOT_AGENT_DATA");
  expect(await check("codex", file)).toBe("NOT_A_DIRECTORY");
  expect(await check("codex", join(empty, "gone"))).toBe("NOT_FOUND");
  for (const broad of ["~", "/", homedir(), dirname(homedir())]) expect(await check("codex", broad)).toBe("TOO_BROAD");
  for (const invalid of ["", "  ", "relative", "/a\0b", 7]) expect(await check("codex", invalid)).toBe("INVALID_PATH");
});

test("only a folder that somebody chose is missed", async () => {
  const path = join(temporaryFolder(), "gone");
  expect(await detectAgent("codex", { path, origin: "default" })).not.toHaveProperty("failure");
  expect(await detectAgent("codex", { path, origin: "custom" })).toMatchObject({
    detected: false,
    failure: { code: "NOT_FOUND", errno: "ENOENT" },
  });
  mkdirSync(path);
  expect(await detectAgent("codex", { path, origin: "custom" })).toMatchObject({ failure: { code: "NOT_AGENT_DATA" } });
  expect(displayPath(homedir())).toBe("~");
  expect(displayPath(join(homedir(), "a"))).toBe(join("~", "a"));
});

test("names alone tell what a session is", () => {
  const session = (...parts: string[]) => matchSession("claude_code", parts)?.project;
  expect(session("projects", "p", `${UUID}.jsonl`)).toBe("p");
  expect(session("projects", `${UUID}.jsonl`)).toBeUndefined();
  expect(session("projects", "p", UUID, `${UUID}.jsonl`)).toBeUndefined();
  expect(shouldDescendInto("claude_code", ["projects", "p"])).toBe(true);
  expect(shouldDescendInto("claude_code", ["projects", "p", UUID])).toBe(false);
  expect(shouldDescendInto("codex", ["logs"])).toBe(false);
  expect(matchSession("codex", ["sessions", "rollout-x.jsonl.zst"])).toEqual({
    rel: "sessions/rollout-x.jsonl",
    kind: "zst",
  });
  for (const rel of ["", "/a", "a//b", "a/../b", "a\\b", "a\0", "é".repeat(128), `${"a/".repeat(512)}a`])
    expect(isValidRel(rel)).toBe(false);
  expect(isValidRel(`${"a/".repeat(500)}${"b".repeat(24)}`)).toBe(true);
  expect(isPathExcluded("/w/ab", ["/w/a"])).toBe(false);
  expect(isPathExcluded("/w/a/b", ["", "/w/a/"])).toBe(true);
});

test("the version is that of the newest session", async () => {
  const home = temporaryFolder();
  const write = (name: string, head: object, at: number) => {
    const path = join(home, "projects/p", `${name}${UUID.slice(1)}.jsonl`);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, `\nnot json\n${JSON.stringify(head)}\n`);
    utimesSync(path, at, at);
    return path;
  };
  const record = { type: "user", sessionId: UUID };
  const newer = write("1", { ...record, version: "2.0.0" }, 2000);
  write("2", { ...record, version: "1.0.0" }, 1000);
  expect((await scanSessions("claude_code", home)).newest).toBe(newer);
  expect(await isAgentSession("claude_code", newer)).toBe(true);
  expect(await isAgentSession("codex", newer)).toBe(false);
  expect(await sessionVersion("claude_code", newer)).toBe("2.0.0");
  const strange = write("3", { ...record, version: "x".repeat(33) }, 3000);
  expect(await sessionVersion("claude_code", strange)).toBeUndefined();
  rmSync(strange);
  expect(await sessionVersion("claude_code", strange)).toBeUndefined();
});
