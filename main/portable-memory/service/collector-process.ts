import { type ChildProcess, fork } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";

const FILES = ["collector.worker.js", "../collector/collector.worker.ts"];

/** Starts the process that hears the user's keys. What it says of itself goes to `say`. */
export function startCollector(say: (line: string) => void): ChildProcess {
  const file = FILES.map((name) => join(import.meta.dirname, name)).find((path) => existsSync(path));
  if (!file) throw new Error("the collector is missing");
  const child = fork(file, [], {
    serialization: "advanced",
    stdio: ["ignore", "ignore", "pipe", "ipc"],
    execArgv: ["--disable-warning=ExperimentalWarning"],
    windowsHide: true,
  });
  child.stderr?.on("data", (chunk: Buffer) => say(chunk.toString().trim()));
  return child;
}
