import { spawn } from "node:child_process";
import { once } from "node:events";
import { readdirSync, readlinkSync } from "node:fs";
import { homedir, tmpdir, userInfo } from "node:os";
import type { Readable } from "node:stream";
import { setTimeout as delay } from "node:timers/promises";
import { Refusal } from "../answers.ts";
import type { Launch, ShellTaskExit } from "./task-host.ts";

export const ZSH = "/bin/zsh";
const GRACE_MS = 1000;
/** How often what is left is looked for, at most. */
const ROUNDS = 100;
const TAIL = 4096;

/** All that a script sees. Nothing of this application is among it. */
export const zshEnvironment = (): Record<string, string> => ({
  HOME: homedir(),
  USER: userInfo().username,
  LOGNAME: userInfo().username,
  PATH: "/usr/bin:/bin:/usr/sbin:/sbin:/usr/local/bin:/opt/homebrew/bin",
  TMPDIR: tmpdir(),
  LANG: "en_US.UTF-8",
  LC_ALL: "en_US.UTF-8",
});

const HINTS: [reason: string, pattern: RegExp][] = [
  ["automation", /not authori[sz]ed to send apple events|\(-1743\)/i],
  ["accessibility", /not allowed assistive access|\(-25211\)/i],
  ["screen_recording", /screen (capture|recording).{0,80}(denied|not allowed|not permitted|permission)/i],
  [
    "administrator",
    /sudo:.*(password|terminal|askpass)|must be (run as )?root|administrator privileges (are )?required/i,
  ],
  ["file_access", /operation not permitted|permission denied/i],
];

/** Why the system may have refused it, by what the script said last. */
export function macShellPermissionHint(tail: string, exitCode: number | null): string | undefined {
  if (exitCode === 0 || exitCode === null) return undefined;
  const hint = HINTS.find(([, pattern]) => pattern.test(tail))?.[0];
  return hint && `os_permission_${hint}`;
}

/**
 * Starts a script as it stands. It is one argument of a shell at a fixed place, and nothing is put together with it; the
 * two hyphens keep one that begins with a hyphen from being read as options.
 */
export const launchComputerZsh =
  (system: string): Launch =>
  ({ script, cwd }, onOutput) => {
    if (system !== "darwin") throw new Refusal("pc_powershell_platform_unsupported", "scripts don't run here");
    const child = spawn(ZSH, ["-f", "-c", "--", script], {
      cwd,
      env: zshEnvironment(),
      detached: true,
      // The last one is a thread to every process that the script begins, wherever it goes.
      stdio: ["ignore", "pipe", "pipe", "pipe"],
    });
    const thread = threadOf(child.pid);
    const [, stdout, stderr] = child.stdio as unknown as [null, Readable, Readable];
    let tail = "";
    stdout.on("data", (bytes: Buffer) => onOutput("stdout", bytes));
    stderr.on("data", (bytes: Buffer) => {
      tail = (tail + bytes.toString("latin1")).slice(-TAIL);
      onOutput("stderr", bytes);
    });
    // Once stopped, the end is told when nothing of the script is left.
    let sweep: Promise<void> | undefined;
    // What the script leaves behind on purpose holds the thread, and mustn't hold its end.
    const closed = (async (): Promise<ShellTaskExit> => {
      const [[exitCode]] = await Promise.all([
        once(child, "exit") as Promise<[number | null]>,
        once(stdout, "close"),
        once(stderr, "close"),
      ]);
      await sweep;
      child.stdio[3]?.destroy();
      return { exitCode, reason: macShellPermissionHint(tail, exitCode) };
    })();
    return {
      closed,
      stop() {
        if (child.pid !== undefined) sweep ??= endAll(child.pid, thread);
      },
    };
  };

/** What the system calls the end that the script's processes inherit; undefined where it doesn't tell. */
function threadOf(pid: number | undefined): string | undefined {
  try {
    return readlinkSync(`/proc/${pid}/fd/3`);
  } catch {
    return undefined;
  }
}

/**
 * Ends the script's group, and those of its processes that have left it to live on: first by asking, then by force, and
 * again for what was begun while the others were being looked for.
 */
async function endAll(group: number, thread: string | undefined): Promise<void> {
  const holders = () => (thread ? holdersOf(thread) : []);
  const endEach = (pids: number[], signal: "SIGTERM" | "SIGKILL") => {
    for (const pid of [-group, ...pids]) end(pid, signal);
  };
  endEach(holders(), "SIGTERM");
  const forcedAt = Date.now() + GRACE_MS;
  while (Date.now() < forcedAt && (end(-group, 0) || holders().length > 0)) await delay(50);
  for (let round = 0, quiet = 0; round < ROUNDS && quiet < 2; round++) {
    const left = holders();
    endEach(left, "SIGKILL");
    quiet = left.length > 0 ? 0 : quiet + 1;
    await delay(5);
  }
}

/** Whether there was anything to send it to. */
function end(pid: number, signal: "SIGTERM" | "SIGKILL" | 0): boolean {
  try {
    return process.kill(pid, signal);
  } catch {
    return false;
  }
}

function holdersOf(thread: string): number[] {
  const listed = (path: string) => {
    try {
      return readdirSync(path);
    } catch {
      return [];
    }
  };
  const holds = (pid: string) =>
    listed(`/proc/${pid}/fd`).some((fd) => {
      try {
        return readlinkSync(`/proc/${pid}/fd/${fd}`) === thread;
      } catch {
        return false;
      }
    });
  return listed("/proc")
    .filter((name) => /^\d+$/.test(name) && Number(name) !== process.pid && holds(name))
    .map(Number);
}
