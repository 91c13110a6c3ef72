import { posix } from "node:path";
import { stat } from "node:fs/promises";
import {
  count,
  filledText,
  finite,
  flag,
  isRecord,
  openRecord,
  optional,
  or,
  text,
  wholeList,
} from "#shared/readers.ts";
import { SAME_NAME_MODES } from "#shared/device-files.ts";
import { MOST_SOURCE_PATHS, RPC_ERROR, SIDECAR_FEATURES, taskRoute } from "#shared/transfer/sidecar-protocol.ts";
import { flawOfRel } from "#shared/transfer/upload-name.ts";
import { withinTime } from "#shared/within-time.ts";
import type { Session } from "./device-line.ts";
import { nameOfPlace } from "./local-names.ts";
import type { NewFile, Task } from "./store.ts";
import { localPath, readSource, type Tasks, WrongState } from "./tasks.ts";

export class RpcError extends Error {
  readonly code: number;
  constructor(code: number, message: string) {
    super(message);
    this.code = code;
  }
}
const bad = (message: string) => new RpcError(RPC_ERROR.badParams, message);

type Params = Record<string, unknown>;
export type Commands = Record<string, (params: Params) => unknown>;

export const VERSION = "1.0.0";
const MOST_FILES = 1_000_000;
const MOST_ROWS = 1000;
/** The host takes a process that doesn't answer for broken. Sizes that a silent disk keeps back are found out later. */
const LOOK_MS = 20_000;

const entry = openRecord({
  path: localPath,
  rel: text(32_768),
  mode: optional(finite),
  growing: optional(flag),
  taskKey: optional(filledText(512)),
});
const modes: ReadonlySet<unknown> = new Set(Object.values(SAME_NAME_MODES));

/** What the host can ask for. `originOf` asks it where a file route leads now. */
export function commandsOf(tasks: Tasks, originOf: (fileRouteId: string) => Promise<string>): Commands {
  const taskOf = ({ taskId }: Params): Task => {
    const task = tasks.get(taskId);
    if (!task) throw new RpcError(RPC_ERROR.noTask, "no such task");
    return task;
  };

  function sessionOf(params: Params): Session {
    const route = taskRoute(params["route"]);
    const token = text(8192)(params["authToken"]);
    if (!route || token === undefined) throw bad("no route that can be used");
    const id = filledText(128)(params["fileRouteId"]);
    return { ...route, token, ...(id !== undefined && { nextOrigin: () => originOf(id) }) };
  }

  const plain = (params: Params) => {
    const mode = params["mode"] ?? SAME_NAME_MODES.keep_both;
    if (!modes.has(mode)) throw bad("no such mode");
    return {
      name: or(text(8192), "")(params["name"]) as string,
      mode: mode as number,
      clientRef: or(text(8192), "")(params["clientRef"]) as string,
      owner: or(text(768), "")(params["owner"]) as string,
      sourcePaths: [],
      route: taskRoute(params["route"]),
    };
  };

  async function filesOf(entries: unknown): Promise<NewFile[]> {
    const read = wholeList(entry, MOST_FILES)(entries);
    if (!read?.length) throw bad("no entries");
    const files: NewFile[] = [];
    const lookUntil = performance.now() + LOOK_MS;
    for (const { path, rel, mode } of read) {
      const flaw = flawOfRel(rel);
      if (flaw || (mode !== undefined && !modes.has(mode))) throw bad(flaw ?? "no such mode");
      const left = lookUntil - performance.now();
      const look = left > 0 ? withinTime(left, stat(path), () => new Error("the disk is silent")) : undefined;
      // One that is gone fails by itself, later.
      const size = (await look?.catch(() => undefined))?.size ?? 0;
      files.push({ source: path, rel, size, mode });
    }
    return files;
  }

  const start = (params: Params) => {
    const task = taskOf(params);
    const route = taskRoute(params["route"]);
    if (task.route && (task.route.deviceSn !== route?.deviceSn || task.route.apiPrefix !== route.apiPrefix))
      throw new RpcError(RPC_ERROR.wrongState, "the task belongs to another route");
    tasks.start(task, sessionOf(params), route);
  };

  return {
    "upload.enqueue": async (params) => {
      const targetPath = filledText(32_768)(params["targetPath"]);
      if (!targetPath?.startsWith("/")) throw bad("no target folder");
      const common = { ...plain(params), kind: "upload", targetPath, localDir: "" } as const;
      if (params["entries"] === undefined) {
        const sources = wholeList(localPath, MOST_FILES)(params["sources"]);
        if (!sources?.length) throw bad("no sources");
        const made = { ...common, ...namedBy(sources, common.name), sources: sources.map((path) => ({ path })) };
        return { taskId: tasks.add(made, [], sessionOf(params)).id };
      }
      const files = await filesOf(params["entries"]);
      const [first] = params["entries"] as [Params];
      const taskKey = filledText(512)(first["taskKey"]);
      const isGrowing = first["growing"] === true;
      if (isGrowing && (files.length !== 1 || !taskKey)) throw bad("one file can grow, and it needs a key");
      const tickMs = Math.max(100, or(finite, 1000)(params["tickMs"]) as number);
      const growing = isGrowing && taskKey ? { growing: { tickMs, taskKey, sealed: false } } : {};
      const top = [...new Set(files.map(({ rel }) => rel.split("/", 1)[0] ?? ""))];
      const made = { ...common, ...namedBy(top, common.name), sources: [], ...growing };
      return { taskId: tasks.add(made, files, sessionOf(params)).id };
    },
    "upload.finish": (params) => tasks.seal(taskOf(params)),
    "download.enqueue": (params) => {
      const localDir = localPath(params["localDir"]);
      const sources = wholeList(readSource, MOST_FILES)(params["sources"]);
      if (!localDir || !sources?.length) throw bad("no folder, or no sources");
      const [first] = sources;
      const read = plain(params);
      const named = namedBy(
        sources.map((source) => source.name ?? source.path),
        read.name,
      );
      const sourcePaths = fewPaths(sources.map(({ path }) => path));
      const targetPath = first?.path ?? "";
      const task = { ...read, ...named, kind: "download", targetPath, localDir, sources, sourcePaths } as const;
      return { taskId: tasks.add(task, [], sessionOf(params)).id };
    },
    "task.list": () => ({ tasks: tasks.list() }),
    "task.files": (params) => {
      const offset = or(count, 0)(params["offset"]) as number;
      const limit = Math.min(MOST_ROWS, or(count, MOST_ROWS)(params["limit"]) as number);
      return tasks.files(taskOf(params), offset, limit, params["byNeed"] === true);
    },
    "task.pause": (params) => tasks.pause(taskOf(params), params["byUser"] === true),
    "task.resume": start,
    "task.retry": start,
    "task.cancel": (params) => tasks.cancel(taskOf(params)),
    "task.remove": (params) => tasks.remove(taskOf(params)),
    "tasks.forgetOthers": (params) => tasks.forgetOthers(or(text(768), "")(params["owner"]) as string),
  };
}

/** Not many paths that together hold all of these. */
function fewPaths(paths: readonly string[]): string[] {
  let few = [...new Set(paths)];
  while (few.length > MOST_SOURCE_PATHS) few = [...new Set(few.map((path) => posix.dirname(path)))];
  return few;
}

/** One thing gives the task its name; of several the first does, and their number is told beside it. */
const namedBy = (things: readonly string[], name: string) =>
  name ? { name, chosen: 1 } : { name: nameOfPlace(things[0] ?? ""), chosen: things.length };

export const greeting = { ok: true, version: VERSION, features: Object.values(SIDECAR_FEATURES) };

/** What went wrong with a command, as the host gets it. */
export function errorOf(error: unknown): { code: number; message: string } {
  if (error instanceof RpcError) return { code: error.code, message: error.message };
  if (error instanceof WrongState) return { code: RPC_ERROR.wrongState, message: error.message };
  return { code: -32_000, message: isRecord(error) ? String(error["message"]) : String(error) };
}
