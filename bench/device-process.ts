import { type ChildProcess, fork } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { open } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Scope } from "#shared/scope.ts";
import { TestClient } from "#sim/device/test-client.ts";

export type BenchDevice = { sn: string; host: string; port: number; url: string; token: string };

const here = fileURLToPath(import.meta.url);

/** A device in a process of its own, as it would be on a computer of its own. Its file "/film" has this many bytes. */
export async function startDeviceProcess(scope: Scope, filmBytes = 0): Promise<BenchDevice> {
  const files = mkdtempSync(join(tmpdir(), "bench-device-"));
  scope.add(() => rmSync(files, { recursive: true, force: true }));
  const film = await open(join(files, "film"), "w");
  await film.truncate(filmBytes);
  await film.close();
  const child: ChildProcess = fork(here, [files]);
  scope.add(() => child.kill());
  return new Promise((resolve, reject) => {
    child.once("message", (device) => resolve(device as BenchDevice));
    child.once("exit", (code) => reject(new Error(`The device ended with ${code}`)));
  });
}

if (process.argv[1] === here) {
  const { device, token } = await TestClient.start({ sn: `BENCH${process.pid}`, files: process.argv[2] ?? "" });
  const { sn, host, port } = device;
  process.send?.({ sn, host, port, url: `http://${host}:${port}`, token } satisfies BenchDevice);
}
