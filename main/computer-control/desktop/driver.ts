import { type ChildProcess, spawn } from "node:child_process";
import { accessSync, constants, existsSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { isAbsolute, join } from "node:path";
import { Refusal } from "../answers.ts";
import { findJSONObject, parsePCUIDriverPermission, type Payload, type PermissionVerdict } from "./payload.ts";

export const DRIVER_TIMEOUT_MS = 20_000;
const DRIVER_PERMISSION_TIMEOUT_MS = 120_000;
const MAX_DRIVER_OUTPUT_BYTES = 12 * 1024 * 1024;
const MAX_LIST_BYTES = 262_144;
/** A driver ends between two letters, unless it doesn't listen. */
const GRACE_MS = 700;

export type Driver = { file: string; before: readonly string[] };
/** Each call of our own is a process that ends with it, and knows more than others do. */
export const isOwnDriver = ({ before }: Driver): boolean => before.length > 0;
type Settings = Readonly<Record<string, string | undefined>>;

const mayRun = (path: string): boolean => {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
};

/** The outside program that moves the mouse and types, where one is installed. */
export function resolveDriver(system: string, settings: Settings): Driver | null {
  const name = system === "win32" ? "cua-driver.exe" : "cua-driver";
  const named = settings["MORVANE_CUA_DRIVER_PATH"];
  const home = homedir();
  const inApplications = (folder: string) =>
    [name, "CuaDriver"].map((file) => join(folder, "CuaDriver.app/Contents/MacOS", file));
  const candidates = [
    ...(named && isAbsolute(named) ? [named] : []),
    join(import.meta.dirname, "../../resources", name),
    ...(system === "darwin" ? [...inApplications("/Applications"), ...inApplications(join(home, "Applications"))] : []),
    join(home, ".local/bin", name),
    join(home, ".cargo/bin", name),
    ...(system === "darwin" ? [`/opt/homebrew/bin/${name}`, `/usr/local/bin/${name}`] : []),
    ...(system === "win32" && settings["LOCALAPPDATA"]
      ? [join(settings["LOCALAPPDATA"], "Programs/Cua/cua-driver/bin", name)]
      : []),
  ];
  const found = candidates.find(mayRun);
  return found ? { file: found, before: [] } : ownDriver(system);
}

const OWN = ["driver.worker.js", "../../../platform/desktop/driver.worker.ts"];

/** Where there is none, ours does it. On Linux that is only for a simulated home that plays another system. */
function ownDriver(system: string): Driver | null {
  if (process.platform === "darwin" || system === "linux") return null;
  const file = OWN.map((name) => join(import.meta.dirname, name)).find((path) => existsSync(path));
  return file ? { file: process.execPath, before: [file] } : null;
}

const PASSED_ON =
  /^(path|home|tmpdir|lang|display|xauthority|dbus_session_bus_address|xdg_runtime_dir|systemroot|windir|temp|tmp|userprofile|localappdata|appdata)$/i;
const safeDriverEnv = (settings: Settings): Record<string, string> =>
  Object.fromEntries(
    Object.entries(settings).filter((entry): entry is [string, string] => PASSED_ON.test(entry[0]) && !!entry[1]),
  );

type Running = { child: ChildProcess; ended: Promise<unknown> };
type Limits = { timeoutMs: number; outputBytes?: number };

/** Runs the driver, each call in a process of its own, and ends all of them at a word. */
export class DriverCalls {
  readonly #settings: Settings;
  readonly #running = new Set<Running>();
  #holds = 0;

  constructor(settings: Settings) {
    this.#settings = settings;
  }

  /** One tool. None begins while the user is being asked, for its keys could answer. */
  async run(driver: Driver, tool: string, parameters: Payload, timeoutMs: number): Promise<Payload> {
    if (this.#holds > 0 && tool !== "end_session")
      throw new Refusal("pc_ui_local_approval_pending", "the user is being asked");
    return findJSONObject(await this.#output(driver, ["call", tool, JSON.stringify(parameters)], { timeoutMs }));
  }

  async tools(driver: Driver): Promise<string[]> {
    const limits = { timeoutMs: 5000, outputBytes: MAX_LIST_BYTES };
    const output = await this.#output(driver, ["list-tools"], limits);
    return output.split("\n").flatMap((line) => /^([a-z][a-z0-9_]*):/.exec(line.trim())?.[1] ?? []);
  }

  async permission(driver: Driver): Promise<PermissionVerdict> {
    const ask = async (args: string[]) =>
      parsePCUIDriverPermission(findJSONObject(await this.#output(driver, args, { timeoutMs: 5000 })));
    return ask(["permissions", "status", "--json"])
      .catch(() => ask(["call", "check_permissions", JSON.stringify({ prompt: false, probe_direct_capture: false })]))
      .catch(() => "unknown" as const);
  }

  /** Lets the system ask the user. Older drivers know only the second way. */
  async grantPermission(driver: Driver): Promise<PermissionVerdict> {
    const ask = async (args: string[], timeoutMs: number) =>
      parsePCUIDriverPermission(findJSONObject(await this.#output(driver, args, { timeoutMs })));
    const prompt = JSON.stringify({ prompt: true, probe_direct_capture: false });
    const verdict = await ask(["permissions", "grant", "--json"], DRIVER_PERMISSION_TIMEOUT_MS)
      .catch(() => ask(["call", "check_permissions", prompt], DRIVER_TIMEOUT_MS))
      .catch(() => "unknown" as const);
    return verdict === "unknown" ? this.permission(driver) : verdict;
  }

  async version(driver: Driver): Promise<string> {
    const output = await this.#output(driver, ["--version"], { timeoutMs: 5000 }).catch(() => "");
    return output.trim().split("\n").at(-1)?.slice(0, 64) ?? "";
  }

  /** Waits until every hand of the driver is off the keys, and keeps it off. */
  async hold(): Promise<() => void> {
    this.#holds++;
    await this.stopAll();
    return () => {
      this.#holds--;
    };
  }

  async stopAll(): Promise<void> {
    await Promise.all(
      [...this.#running].map(async ({ child, ended }) => {
        child.kill("SIGTERM");
        const late = setTimeout(() => child.kill("SIGKILL"), GRACE_MS);
        await ended.catch(() => {});
        clearTimeout(late);
      }),
    );
  }

  async #output({ file, before }: Driver, args: string[], { timeoutMs, outputBytes }: Limits): Promise<string> {
    const most = outputBytes ?? MAX_DRIVER_OUTPUT_BYTES;
    const child = spawn(file, [...before, ...args], {
      env: safeDriverEnv(this.#settings),
      stdio: ["ignore", "pipe", "ignore"],
      windowsHide: true,
    });
    const { promise, resolve, reject } = Promise.withResolvers<string>();
    const running = { child, ended: promise };
    this.#running.add(running);
    const parts: Buffer[] = [];
    let length = 0;
    const fail = (reason: string) => {
      child.kill("SIGKILL");
      reject(new Error(`PC UI driver ${reason}`));
    };
    const late = setTimeout(() => fail("took too long"), Math.max(1, timeoutMs));
    child.stdout.on("data", (part: Buffer) => {
      parts.push(part);
      length += part.length;
      if (length > most) fail("said too much");
    });
    child.once("error", reject);
    child.once("close", (code) => {
      if (code === 0) resolve(Buffer.concat(parts).toString());
      else reject(new Error(`PC UI driver ended with ${code}`));
    });
    try {
      return await promise;
    } finally {
      clearTimeout(late);
      this.#running.delete(running);
    }
  }
}
