import type { ShellWindow } from "#platform/shell.ts";
import type { DesktopDownloadRequest } from "#shared/bridge/task-calls.ts";
import { snMatches } from "#shared/device-serial.ts";
import { resolve } from "node:path";
import { isWithin } from "../files/is-within.ts";
import { constant, openRecord, readJson } from "#shared/readers.ts";
import { sendLocalHttp } from "../device/local-http.ts";
import type { TaskRouteLease } from "./route-leases.ts";
import { type Devices, isDetached, mayReach } from "../device/window-rights.ts";

type Kind = "trusted" | "preview" | "detached";
const MOST_PICKED = 16;

const described = openRecord({ data: openRecord({ is_dir: constant(false) }) });

/** The device itself says what is a file. A page could call a folder one. */
export async function assertDeviceFilesOnly(lease: TaskRouteLease, paths: readonly string[]): Promise<void> {
  const { route, authToken, signal } = lease;
  for (const path of paths) {
    const asked = {
      url: `${route.origin}${route.apiPrefix}/api/v1/file/detail`,
      method: "POST",
      headers: { authorization: `Bearer ${authToken}`, "content-type": "application/json" },
      body: JSON.stringify({ path }),
      timeoutMs: 15_000,
      maxBytes: 1024 * 1024,
    };
    const answer = await sendLocalHttp(asked, signal);
    if (!answer.ok || !readJson(answer.body, described))
      throw new Error("a detached window download takes one device file, never a folder");
  }
}

/**
 * The main window saves below folders that the user has chosen there. Others save only into a folder that was chosen in
 * them, once for each choice, and never replace anything: what they show comes from elsewhere.
 */
export class TaskDownloadSenderGate {
  readonly #devices: Devices;
  readonly #picked = new WeakMap<ShellWindow, string[]>();
  readonly #pickedInMain = new Set<string>();

  constructor(devices: Devices) {
    this.#devices = devices;
  }

  kindOf(window: ShellWindow): Kind | null {
    if (window.closed) return null;
    if (window.role === "main") return "trusted";
    if (isDetached(window)) return "detached";
    return ["preview", "photos"].includes(window.role) ? "preview" : null;
  }

  /** What else it shows must not bring whole folders to this computer. */
  takesFilesOnly(window: ShellWindow): boolean {
    return this.kindOf(window) === "detached";
  }

  rememberPickedFolder(window: ShellWindow, folder: string): void {
    const kind = this.kindOf(window);
    if (!folder || !kind) return;
    if (kind === "trusted") return void this.#pickedInMain.add(resolve(folder));
    this.#picked.set(window, [...(this.#picked.get(window) ?? []), resolve(folder)].slice(-MOST_PICKED));
  }

  /** Why the window may not queue the download; null when it may. */
  refusal(window: ShellWindow, request: DesktopDownloadRequest): string | null {
    const kind = this.kindOf(window);
    if (kind === "trusted") {
      const target = resolve(request.targetDir);
      const isPicked = [...this.#pickedInMain].some((folder) => isWithin(folder, target));
      return isPicked ? null : "download folder was never picked";
    }
    if (!kind) return "download sender is not allowed";
    if (kind === "detached") {
      const own = this.#devices.onlyDeviceOf.get(window);
      if (!own || !snMatches(own, request.deviceSn)) return "download device is not the window's own device";
      if (!mayReach(this.#devices, window, request.baseUrl)) return "download target is not allowed";
      if (request.files.length !== 1) return "a detached window download takes one file";
    }
    if ((request.conflictPolicy ?? "keep_both") !== "keep_both") return `a ${kind} window download keeps both copies`;
    const picked = this.#picked.get(window) ?? [];
    const at = picked.lastIndexOf(resolve(request.targetDir));
    if (at < 0) return "download folder was not picked in this window";
    picked.splice(at, 1);
    return null;
  }
}
