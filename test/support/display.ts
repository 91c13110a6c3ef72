import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { type Readable } from "node:stream";
import { onTestFinished } from "vitest";

/** Without these no test can look at real windows. */
export const hasDisplayPrograms = ["Xvfb", "openbox"].every((name) => !spawnSync(name, ["--help"]).error);

/** A screen that nobody sees, with a window manager. What starts during the test appears on it. */
export async function displayForTest(): Promise<void> {
  const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1280x800x24", "-nolisten", "tcp"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  onTestFinished(() => void server.kill());
  const [number] = (await once(server.stdio[3] as Readable, "data")) as [Buffer];
  const before = process.env["DISPLAY"];
  process.env["DISPLAY"] = `:${String(number).trim()}`;
  onTestFinished(() => {
    if (before === undefined) delete process.env["DISPLAY"];
    else process.env["DISPLAY"] = before;
  });
  const manager = spawn("openbox", [], { stdio: "ignore" });
  onTestFinished(() => void manager.kill());
}
