import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { SidecarManager } from "./sidecar-manager.ts";
import { sidecarProgram } from "./sidecar-program.ts";

const isAlive = (pid: number) => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

test("a process that never gets ready is given up, and the next one who needs it tries again", async () => {
  const folder = temporaryFolder();
  let isBroken = true;
  const broken = { command: process.execPath, first: ["-e", "console.log('no word of it')", "--"] };
  const program = () => (isBroken ? broken : sidecarProgram());
  const manager = new SidecarManager({ folder, program, backoffMs: [0, 0] });
  onTestFinished(() => manager.shutdown());
  await expect(manager.start()).rejects.toThrow("sidecar exited before ready");
  const log = () => readFile(join(folder, "transfer/sidecar.log"), "utf8");
  await expect.poll(log).toContain("restart attempts exhausted");
  expect((await log()).match(/exited code=/g)).toHaveLength(3);
  isBroken = false;
  await manager.start();
  expect(await manager.call("task.list")).toEqual({ tasks: [] });
});

/** Answers the first word, and ends. */
const GREETS_AND_ENDS = `
  const server = require("node:net").createServer((line) =>
    line.once("data", (said) =>
      line.end(JSON.stringify({ id: JSON.parse(said).id, result: {} }) + "\\n", () => process.exit()),
    ),
  );
  server.listen(0, "127.0.0.1", () => console.log(JSON.stringify({ event: "ready", port: server.address().port })));
`;

test("a process that ends soon after each start is given up, too", async () => {
  const folder = temporaryFolder();
  const program = () => ({ command: process.execPath, first: ["-e", GREETS_AND_ENDS, "--"] });
  const manager = new SidecarManager({ folder, program, backoffMs: [0, 0] });
  onTestFinished(() => manager.shutdown());
  await manager.start();
  const log = () => readFile(join(folder, "transfer/sidecar.log"), "utf8");
  await expect.poll(log).toContain("restart attempts exhausted");
  expect((await log()).match(/exited code=/g)).toHaveLength(3);
});

test("a killed host leaves nobody behind that moves files", async () => {
  const fixture = join(import.meta.dirname, "killed-host.fixture.ts");
  const host = spawn(process.execPath, [fixture, temporaryFolder()], { stdio: ["ignore", "pipe", "inherit"] });
  const [said] = (await once(host.stdout, "data")) as [Buffer];
  const pid = Number(String(said));
  expect(isAlive(pid)).toBe(true);
  host.kill("SIGKILL");
  await expect.poll(() => isAlive(pid)).toBe(false);
});
