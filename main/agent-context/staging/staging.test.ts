import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { zstdCompressSync } from "node:zlib";
import { expect, onTestFinished, test } from "vitest";
import { claudeHome, codexHome } from "#sim/agents/homes.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { until } from "#test/support/until.ts";
import type { AgentId } from "../discovery/agents.ts";
import { walkWhitelist } from "../discovery/walk.ts";
import { SessionStager } from "./session-stager.ts";
import { makeSnapshot } from "./snapshot.ts";
import { toStageError } from "./stage-error.ts";

const MIB = 1024 * 1024;

function stagerForTest(root = temporaryFolder(), free?: () => Promise<number>): SessionStager {
  const stager = new SessionStager(root, free);
  onTestFinished(() => stager.close());
  return stager;
}

const REL = "projects/p/0a1b2c3d-0a1b-0a1b-0a1b-0a1b2c3d4e5f.jsonl";

/** A session with this content, an hour old unless it is told otherwise. */
function sessionWith(content: string | Buffer, age = 3600, rel = REL, agent: AgentId = "claude_code") {
  const home = temporaryFolder();
  const path = join(home, rel);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  const at = Math.floor(Date.now() / 1000) - age;
  utimesSync(path, at, at);
  return { agent, home, path, rel: rel.replace(/\.zst$/, "") };
}

test.each([
  ["claude_code", claudeHome],
  ["codex", codexHome],
] as const)("no secret of %s is in any copy, and each line can still be read", async (agent, homeOf) => {
  const stager = stagerForTest();
  const { path: home, sessions, context, secrets } = homeOf(temporaryFolder());
  const zstSize = stager.zstSize.bind(stager);
  let count = 0;
  for await (const { rel, path, size, mtime } of walkWhitelist(agent, home, { withContext: true, zstSize })) {
    const copy = await stager.stage("import", count++, { agent, home, path, rel });
    expect({ size: copy.size, mtime: copy.mtime }).toEqual({ size, mtime });
    const text = readFileSync(copy.path, "utf8");
    expect(secrets.filter((secret) => text.includes(secret))).toEqual([]);
    if (rel.endsWith(".jsonl")) for (const line of text.trim().split("\n")) JSON.parse(line);
  }
  expect(secrets.length).toBeGreaterThan(5);
  expect(count).toBe(sessions.length + context.length);
});

test("a copy stays as it is, and says when the session was written", async () => {
  const root = temporaryFolder();
  const source = sessionWith('{"a":1}\n');
  const first = await stagerForTest(root).stage("i", 0, source);
  expect(first.mtime).toBe(Math.floor(statSync(source.path).mtimeMs / 1000));
  writeFileSync(source.path, '{"a":2}\n{"a":3}\n');
  const stager = stagerForTest(root);
  expect(await stager.stage("i", 0, source)).toEqual(first);
  expect(await stager.proof(source)).toMatchObject({ size: 16 });
  expect(readdirSync(join(root, "proofs"))).toEqual([]);
  await stager.release("i", [0]);
  expect(await stager.stage("i", 0, source)).toMatchObject({ size: 16 });
  expect([stager.owns(first.path), stager.owns(root), stager.owns(source.path)]).toEqual([true, false, false]);
});

test("of a session that is being written only complete lines are taken", async () => {
  const stager = stagerForTest();
  const long = "x".repeat(200_000);
  const written = await stager.stage("i", 0, sessionWith(`{"a":1}\n{"b":"${long}`, 0));
  expect(readFileSync(written.path, "utf8")).toBe('{"a":1}\n');
  const left = await stager.stage("i", 1, sessionWith('{"a":1}\n{"b":2}'));
  expect(left.size).toBe(15);
  await expect(stager.stage("i", 2, sessionWith('{"a":', 0))).rejects.toMatchObject({ code: "SOURCE_INCOMPLETE" });
  await expect(stager.stage("i", 2, sessionWith(""))).rejects.toMatchObject({ code: "SOURCE_INCOMPLETE" });
});

test.each([
  ["shorter", (path: string) => truncateSync(path, 100)],
  [
    "as long as before",
    (path: string) => {
      const file = openSync(path, "r+");
      writeSync(file, '{"a":"another"}', 0);
      closeSync(file);
    },
  ],
])("a session that is written anew while it is copied isn't taken for a whole one: %s", async (_, change) => {
  const folder = temporaryFolder();
  const source = sessionWith('{"a":"one line of many"}\n'.repeat(1_000_000));
  const copying = makeSnapshot(source, join(folder, "copy"));
  copying.catch(() => {});
  await until(() => readdirSync(folder).length > 0);
  change(source.path);
  await expect(copying).rejects.toMatchObject({ code: "SOURCE_INCOMPLETE" });
  expect(readdirSync(folder)).toEqual([]);
});

// Few users of Windows may make links.
test.skipIf(process.platform === "win32")("nothing from outside of the agent's folder is copied", async () => {
  const stager = stagerForTest();
  const secret = join(temporaryFolder(), "secret.jsonl");
  writeFileSync(secret, "{}\n");
  const linked = sessionWith("{}\n");
  renameSync(linked.path, `${linked.path}.old`);
  symlinkSync(secret, linked.path);
  await expect(stager.stage("i", 0, linked)).rejects.toMatchObject({ code: "SOURCE_UNREADABLE" });
  const moved = sessionWith("{}\n");
  renameSync(dirname(moved.path), `${moved.home}/old`);
  mkdirSync(join(dirname(secret), "p"));
  writeFileSync(join(dirname(secret), "p", REL.slice("projects/p/".length)), "{}\n");
  symlinkSync(join(dirname(secret), "p"), dirname(moved.path));
  await expect(stager.stage("i", 0, moved)).rejects.toMatchObject({ code: "SOURCE_UNREADABLE" });
  await expect(stager.stage("i", 0, { ...moved, path: `${moved.path}.gone` })).rejects.toMatchObject({
    code: "SOURCE_MISSING",
  });
  expect(await stager.proof(moved)).toBeUndefined();
});

test("a packed session is unpacked, and one that is broken or far too long is left out", async () => {
  const root = temporaryFolder();
  const stager = stagerForTest(root);
  const rel = "sessions/rollout-1.jsonl.zst";
  const packed = zstdCompressSync("{}\n".repeat(100_000));
  const good = sessionWith(packed, 3600, rel, "codex");
  const broken = sessionWith(packed.subarray(0, packed.length - 9), 3600, rel, "codex");
  const sizeOf = ({ path }: { path: string }) => stager.zstSize(path, statSync(path));
  expect(await sizeOf(good)).toBe(300_000);
  expect((await stager.stage("i", 0, good)).size).toBe(300_000);
  expect(await sizeOf(broken)).toBeNull();
  await expect(stager.stage("i", 1, broken)).rejects.toMatchObject({ code: "REDACT_FAILED" });
  // Its size is known without unpacking it again, also after a restart.
  await stager.flushZstSizes();
  const { mtimeMs, size } = statSync(good.path);
  truncateSync(good.path, 0);
  expect(await stagerForTest(root).zstSize(good.path, { mtimeMs, size })).toBe(300_000);
  // 64 KiB that become more than 2 GiB: many frames of zeros, one after the other.
  const frame = zstdCompressSync(Buffer.alloc(64 * MIB));
  const bomb = sessionWith(Buffer.concat(Array.from({ length: 33 }, () => frame)), 3600, rel, "codex");
  expect(await sizeOf(bomb)).toBeNull();
});

test("copies that other rules have masked are gone before anything is used again", async () => {
  const root = temporaryFolder();
  const source = sessionWith("{}\n");
  const { path } = await stagerForTest(root).stage("i", 0, source);
  writeFileSync(join(root, "rules-version"), " 10 ");
  await stagerForTest(root).ensureCurrentRules();
  expect(existsSync(path)).toBe(true);
  writeFileSync(join(root, "rules-version"), "3");
  await stagerForTest(root).ensureCurrentRules();
  expect(existsSync(path)).toBe(false);
  expect(readFileSync(join(root, "rules-version"), "utf8")).toBe("10\n");
});

test("a disk that would become full refuses the whole batch", async () => {
  const stager = stagerForTest(temporaryFolder(), () => Promise.resolve(300 * MIB));
  await expect(stager.ensureSpace(100 * MIB)).rejects.toMatchObject({ code: "LOCAL_DISK_FULL" });
  await stager.ensureSpace(44 * MIB);
  await stagerForTest(temporaryFolder(), () => Promise.reject(new Error("unknown"))).ensureSpace(100 * MIB);
  const codes = ["ENOSPC", "EBUSY", "ERR_ZLIB_X", "ZSTD_Y", "EIO"].map((code) => toStageError({ code }).code);
  expect(codes).toEqual(["STAGE_FAILED", "STAGE_FAILED", "STAGE_FAILED", "STAGE_FAILED", "STAGE_FAILED"]);
});

test("whoever is killed while copying leaves no part that counts as a session", async () => {
  const root = temporaryFolder();
  const source = sessionWith('{"text":"The kitchen needs a new lamp."}\n'.repeat(1_000_000));
  const script = `
    import { SessionStager } from ${JSON.stringify(pathToFileURL(join(import.meta.dirname, "session-stager.ts")))};
    await new SessionStager(${JSON.stringify(root)}).stage("i", 0, ${JSON.stringify(source)});`;
  const file = join(temporaryFolder(), "stage.mjs");
  writeFileSync(file, script);
  const child = spawn(process.execPath, [file], { stdio: "inherit" });
  const stager = stagerForTest(root);
  const folder = dirname(stager.pathFor("i", 0));
  await until(() => existsSync(folder) && readdirSync(folder).some((name) => statSync(join(folder, name)).size));
  child.kill("SIGKILL");
  await once(child, "exit");
  await stager.sweep(["i"]);
  // On a busy computer it may have been whole before it was killed.
  const whole = statSync(source.path).size;
  expect(readdirSync(folder).filter((name) => statSync(join(folder, name)).size !== whole)).toEqual([]);
  expect((await stager.stage("i", 0, source)).size).toBe(whole);
  await stager.sweep([]);
  expect(readdirSync(root)).toEqual(["computer-start", "rules-version"]);
});
