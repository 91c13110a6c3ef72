import {
  existsSync,
  linkSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { hasProgram } from "#platform/find-program.ts";
import { fillDisk } from "#test/support/fill-disk.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { type Refusal } from "../answers.ts";
import { ComputerTaskEngine } from "./engine.ts";
import type { ComputerTaskPlan } from "./plan.ts";
import { launchComputerZsh } from "./zsh.ts";

const SESSION = "morvane:u:main:1";
const SCOPE = { owner: "ada", tolv_id: "MVT1", host_instance_id: "mvapp-1" };
type Receipt = { state: string; stdout: string; stderr: string; exit_code: number | null; reason?: string };
type Answer = Record<string, unknown> & { receipt?: Receipt; code?: string };

/** A computer with somebody at it who answers each question as the test says. */
function computer({
  folder = realpathSync(temporaryFolder()),
  answer = true,
}: { folder?: string; answer?: boolean | Promise<boolean> } = {}) {
  const user = { answer, asked: [] as ComputerTaskPlan[], before: () => {} };
  const sent: { url: string; body: string }[] = [];
  const discarded: string[] = [];
  const control = join(folder, "application");
  mkdirSync(control, { recursive: true });
  const engine = new ComputerTaskEngine({
    storePath: join(control, "tasks.json"),
    environment: { platform: process.platform, home: folder, desktop: folder, controlRoot: control },
    launchShell: launchComputerZsh("darwin"),
    tools: {
      discard: async (path) => void discarded.push(path),
      fetch: async (url, options) => {
        sent.push({ url: url as string, body: Buffer.from(options?.body as Uint8Array).toString() });
        expect(options?.redirect).toBe("error");
        return new Response("");
      },
    },
    ask: async (plan) => {
      user.asked.push(plan);
      user.before();
      return user.answer;
    },
    changed: () => {},
    log: () => {},
  });
  onTestFinished(() => engine.close());
  const ask = (wish: Record<string, unknown>): Promise<Answer> =>
    engine
      .prepare(SCOPE, SESSION, { task_id: randomUUID(), expires_at: Date.now() + 60_000, ...wish })
      .catch((error: unknown) => ({ code: (error as Refusal).code }));
  const ended = async (task_id: unknown): Promise<Receipt> => {
    for (;;) {
      const { receipt } = (await engine.query(SCOPE, SESSION, { task_id, wait_ms: 1000 })) as Answer;
      if (receipt && !["awaiting_approval", "starting", "running"].includes(receipt.state)) return receipt;
      await pause(5);
    }
  };
  const run = async (wish: Record<string, unknown>): Promise<Answer> => {
    const first = await ask(wish);
    return first.code ? first : { ...first, receipt: await ended(first["task_id"]) };
  };
  const file = (action: string, given: object) => run({ action: `files.${action}`, arguments: given });
  return { folder, control, engine, user, sent, discarded, ask, ended, run, file };
}
const result = ({ receipt, code }: Answer) =>
  code ?? (JSON.parse(receipt?.stdout || receipt?.stderr || "{}") as Record<string, unknown>);

test("what an agent does with files is asked about each time, and only that happens", async () => {
  const { folder, user, sent, discarded, file, control } = computer();
  writeFileSync(join(folder, "list.txt"), "milk");
  mkdirSync(join(folder, ".ssh"));
  writeFileSync(join(folder, ".ssh/notes"), "key");
  symlinkSync(join(folder, ".ssh"), join(folder, "notes"));
  writeFileSync(join(folder, "config"), "port=80\npassword = hunter2\n");
  const path = join(folder, "list.txt");

  // Null stands for what the agent leaves open.
  expect(result(await file("read", { path, length: null }))).toMatchObject({ data: btoa("milk"), size: 4 });
  expect(result(await file("write", { path, content: "milk, eggs" }))).toMatchObject({ written: 10 });
  expect(readFileSync(path, "utf8")).toBe("milk, eggs");
  expect(result(await file("create", { path, content: "x" }))).toBe("pc_powershell_file_exists");
  expect(result(await file("send", { path, recipient: "mia", url: "https://mia.example/in" }))).toMatchObject({
    sent: 10,
  });
  expect(sent).toEqual([{ url: "https://mia.example/in", body: "milk, eggs" }]);
  await file("delete", { path });
  expect(discarded).toEqual([path]);
  expect(user.asked.map(({ permissions }) => permissions.join())).toEqual(["", "modify", "external_send", "delete"]);

  // Private is what lies in a private place, whatever leads there, and what holds a secret anywhere.
  for (const given of [{ path: join(folder, "notes/notes") }, { path: join(folder, "config"), offset: 0, length: 4 }]) {
    await file("read", given);
    expect(user.asked.at(-1)?.permissions, given.path).toEqual(["private_read"]);
  }
  const found = result(await file("search", { query: "notes" })) as { entries: unknown[] };
  expect(found.entries).toEqual([{ path: join(folder, "notes"), kind: "file" }]);
  // As a Mac writes it.
  writeFileSync(join(folder, "Übersicht".normalize("NFD")), "");
  expect(result(await file("search", { query: "übersicht" }))).toMatchObject({ entries: [{ kind: "file" }] });
  const ours = join(control, "tasks.json");
  for (const wish of [
    { path: ours, content: "" },
    { path: join(control, "x"), content: "" },
  ])
    expect(result(await file(wish.path === ours ? "write" : "create", wish))).toBe(
      "pc_powershell_policy_store_protected",
    );
  expect(result(await file("delete", { path: folder }))).toBe("pc_powershell_policy_store_protected");

  user.answer = false;
  expect((await file("read", { path: join(folder, "config") })).receipt?.state).toBe("denied");
});

test("a search that runs out of time answers what it has found", async () => {
  const { folder, file } = computer();
  for (let at = 0; at < 60; at++) writeFileSync(join(folder, `note ${at}`), "");
  let now = performance.now();
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 1000));
  const found = result(await file("search", { query: "note", limit: 100 })) as {
    entries: unknown[];
    complete: boolean;
  };
  clock.mockRestore();
  expect([found.complete, found.entries.length > 0, found.entries.length < 60]).toEqual([false, true, true]);
});

test("a disk that is full for a moment ends what runs, and nothing that comes after it", async () => {
  const { folder, engine, user, ask, ended, file } = computer();
  const path = join(folder, "list.txt");
  writeFileSync(path, "milk");
  let makeRoom = () => {};
  user.before = () => (makeRoom = fillDisk());
  expect((await file("read", { path })).receipt?.state).toBe("failed");
  expect((await file("read", { path })).receipt).toBeUndefined();
  makeRoom();

  user.before = () => {};
  user.answer = new Promise(() => {});
  const asked = await ask({ action: "files.read", arguments: { path } });
  makeRoom = fillDisk();
  // Whoever takes the rights back has the question closed, too.
  await expect(engine.revoke(SCOPE)).rejects.toThrow("ENOSPC");
  expect((await ended(asked["task_id"])).state).toBe("denied");
  // A start finds the disk full as well.
  const next = computer({ folder });
  makeRoom();
  for (const one of [file, next.file]) {
    user.answer = true;
    expect(result(await one("read", { path }))).toMatchObject({ size: 4 });
  }
});

test("what has changed since the question is left alone", async () => {
  const { folder, user, sent, discarded, file } = computer();
  const [path, other] = [join(folder, "a"), join(folder, "b")];
  const change: Record<string, () => void> = {
    replaced: () => {
      writeFileSync(other, "other");
      renameSync(other, path);
    },
    written: () => writeFileSync(path, "changed"),
    linked: () => linkSync(path, join(folder, `l${Math.random()}`)),
  };
  for (const [how, changes] of Object.entries(change)) {
    for (const [action, more] of Object.entries({
      read: {},
      send: { recipient: "", url: "https://x.example/" },
      write: { content: "mine" },
      delete: {},
    })) {
      writeFileSync(other, "as asked");
      renameSync(other, path);
      user.before = changes;
      expect(result(await file(action, { path, ...more })), `${action}, ${how}`).toEqual({
        error: "pc_powershell_path_changed",
      });
      expect(readFileSync(path, "utf8")).not.toBe("mine");
    }
  }
  expect([sent, discarded]).toEqual([[], []]);
});

const zshTest = test.skipIf(!hasProgram("zsh"));

zshTest("a script runs once, as it was written, and sees nothing of this application", async () => {
  process.env["MORVANE_SECRET"] = "ours";
  onTestFinished(() => {
    delete process.env["MORVANE_SECRET"];
  });
  const { folder, user, ask, run } = computer();
  const script = `echo runs >> count; print -r -- 'a "b" $HOME \`x\` \\n' "é"\nenv | grep -c MORVANE; pwd; exit 3`;
  const wish = { script, task_id: randomUUID(), expires_at: Date.now() + 60_000 };
  const receipt = await run(wish).then((answer) => answer.receipt);
  expect(receipt).toMatchObject({ state: "failed", exit_code: 3, stdout: `a "b" $HOME \`x\` \\n é\n0\n${folder}\n` });
  expect(await ask(wish)).toMatchObject({ complete: true, receipt: { state: "failed" } });
  // The line broke, and the clocks were set anew.
  expect(await ask({ ...wish, expires_at: wish.expires_at + 3 })).toMatchObject({ receipt: { state: "failed" } });
  expect(await ask({ ...wish, script: `${script} ` })).toEqual({ code: "pc_powershell_request_conflict" });
  expect([readFileSync(join(folder, "count"), "utf8"), user.asked.length]).toEqual(["runs\n", 1]);

  expect((await run({ script: "--version; echo hi" })).receipt?.stdout).toBe("hi\n");
  expect((await run({ script: `print ${"é".repeat(8189)}` })).receipt?.stdout).toBe(`${"é".repeat(8189)}\n`);
});

zshTest("of a long output its first part stays, in pieces that cut no letter, also after a restart", async () => {
  const first = computer();
  const { task_id } = await first.run({ script: "print -n a; yes é | head -c 10000000 | tr -d '\\n'" });
  const read = async ({ engine }: typeof first) => {
    let text = "";
    for (let offset = 0; ;) {
      const { receipt } = await engine.query(SCOPE, SESSION, { task_id, stdout_offset: offset });
      const { stdout, stdout_next_offset: next, output_truncated: isCut } = receipt as Record<string, unknown>;
      if (next === offset) return [text, isCut];
      text += String(stdout);
      offset = next as number;
    }
  };
  const expected = [`a${"é".repeat(131_071)}`, true];
  expect(await read(first)).toEqual(expected);
  await first.engine.close();
  expect(await read(computer({ folder: first.folder }))).toEqual(expected);
});

zshTest("a stop ends a script with all that it has begun, also what tries to live on", async () => {
  const { folder, engine, ask, ended } = computer();
  const living = ["child", "runaway"].map((name) => join(folder, name));
  const [child, runaway] = living.map((file) => `while true; do date +%N > ${file}; sleep 0.02; done`);
  const script = `trap '' TERM; (trap '' TERM; ${child}) &\nsetsid zsh -fc "trap '' TERM; ${runaway}" > /dev/null 2>&1 < /dev/null &!\nsleep 100`;
  const { task_id } = await ask({ script, timeout_ms: 60_000 });
  await expect.poll(() => living.every((file) => existsSync(file))).toBe(true);
  const begun = performance.now();
  await engine.cancel(SCOPE, SESSION, task_id);
  expect((await ended(task_id)).state).toBe("outcome_unknown");
  expect(performance.now() - begun).toBeLessThan(30_000);
  const beats = () => living.map((file) => readFileSync(file, "utf8"));
  const last = beats();
  await pause(300);
  expect(beats()).toEqual(last);
});

zshTest("a task that nobody has answered never runs, and a restart tells the truth", async () => {
  const { folder, control, engine, ask, ended, run } = computer({ answer: new Promise(() => {}) });
  const first = await ask({ script: "echo no > ran" });
  expect(first).toMatchObject({ complete: false, target: "explicit full-computer shell access" });
  expect(await ask({ script: "echo 2" })).toEqual({ code: "pc_powershell_busy" });
  await engine.disconnect(SCOPE);
  expect((await ended(first["task_id"])).state).toBe("denied");
  const second = await ask({ script: "echo no > ran", expires_at: Date.now() + 3000 });
  expect((await ended(second["task_id"])).state).toBe("denied");
  expect(await run({ script: "x", expires_at: Date.now() - 1 })).toEqual({ code: "pc_powershell_invalid_request" });

  // The host is gone while a script runs.
  const path = join(control, "tasks.json");
  const stored = JSON.parse(readFileSync(path, "utf8")) as { tasks: Record<string, unknown>[] };
  writeFileSync(path, JSON.stringify({ ...stored, tasks: [{ ...stored.tasks[0], state: "running" }] }));
  const next = computer({ folder });
  expect(await next.ended(first["task_id"])).toMatchObject({ state: "outcome_unknown", reason: "host_restarted" });
  writeFileSync(path, "{");
  expect(() => computer({ folder })).toThrow("what has run here can't be read");
  expect([readFileSync(path, "utf8"), existsSync(join(folder, "ran"))]).toEqual(["{", false]);
});
