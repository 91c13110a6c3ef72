import { posix } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { contextImportRun, contextImportSource } from "#shared/context-import.ts";
import {
  constant,
  count,
  filledText,
  finite,
  isRecord,
  list,
  listOrNull,
  nullable,
  oneOf,
  or,
  plainRecord,
  type Reader,
  readJson,
  record,
  text,
  wordOf,
} from "#shared/readers.ts";
import { trimEnd } from "#shared/trim-end.ts";
import { sendLocalHttp } from "../../device/local-http.ts";
import { AgentContextError, ContextImportApiError, DEVICE_CODES } from "./import-errors.ts";

export type NewSource = {
  source_id: string;
  device_key: string;
  agent: string;
  device_name: string;
  os_user: string;
  folder_name: string;
  recreate?: boolean;
};
export type NewImport = { import_id: string; planned_count: number; planned_bytes: number; location_lease?: string };
export type ComparedFile = { rel: string; size: number; mtime: number; sha256?: string };
export type FileReport = {
  done: Pick<ComparedFile, "rel" | "size" | "mtime">[];
  failed: { rel: string; code: string }[];
  skipped: string[];
};
type Options = {
  /** Whether an address is one of the device that the token is for. Nobody else ever gets to see it. */
  isOfDevice: (origin: string) => boolean;
  /** A new right to use the device, perhaps at another address, when the one before is over. */
  renew?: () => Promise<{ baseUrl: string; accessToken: string } | undefined>;
  timeoutMs?: number;
  attempts?: number;
  backoffMs?: readonly number[];
  mostBytes?: number;
};

const PREFIX = "/api/v1/context-import";
/** The device has no folder, or no file, of this name. */
const MISSING: readonly number[] = [60_004, 65_000];

const words = or(text(8192), "");
const number = or(finite, 0);
const sources = record({ sources: or(list(contextImportSource), []) });
const created = { created: or(constant(true), false) };
const newSource = record({ source: contextImportSource, ...created });
const newImport = record({ import: contextImportRun, ...created });
const imports = record({ imports: or(list(contextImportRun), []) });
const finished = record({ import: or(nullable(contextImportRun), null) });
const location = record({
  status: or(wordOf("ok", "relocated", "missing"), "unknown" as const),
  target_path: words,
  agent_folder: words,
  agent_dir: words,
  location_lease: words,
});
const verdict = record({
  rel: filledText(1024),
  action: or(oneOf("new", "changed", "unchanged", "conflict"), "conflict" as const),
});
const noStats = { new: 0, changed: 0, unchanged: 0, conflict: 0 };
const comparison = record({
  results: or(list(verdict, 100_000), []),
  stats: or(record({ new: number, changed: number, unchanged: number, conflict: number }), noStats),
});
const counts = record({ done_count: number, failed_count: number, skipped_count: number });
const removed = record({
  source_id: words,
  target_path: words,
  agent_folder: words,
  agent_dir: words,
  runs_removed: number,
  recorded_files_removed: number,
});
const folder = record({ total: count, content: listOrNull(plainRecord, 1) });

/** Reads everything as missing fields when the device sends something else. */
const reading = <T>(reader: Reader<T>, data: unknown): T => reader(isRecord(data) ? data : {}) as T;

/** The address of a device as a page names it: nothing but scheme, host and port. */
export function parseImportEndpoint(baseUrl: unknown): string {
  const refuse = (detail: string) => new AgentContextError("INVALID_REQUEST", detail);
  if (typeof baseUrl !== "string" || !baseUrl.trim()) throw refuse("baseUrl required");
  const url = URL.parse(baseUrl.trim());
  if (!url) throw refuse("baseUrl is not a valid URL");
  if (!["http:", "https:"].includes(url.protocol)) throw refuse(`scheme ${url.protocol} not allowed`);
  if (url.username || url.password) throw refuse("credentials in baseUrl not allowed");
  if (url.pathname !== "/" || url.search || url.hash) throw refuse("path / query in baseUrl not allowed");
  return url.origin;
}

/** The service of a device that keeps the sessions of other agents. Everything may be asked for a second time. */
export class ContextImportApi {
  #origin: string;
  readonly #options: Required<Options>;
  #token: string;

  constructor(baseUrl: string, token: string, options: Options) {
    this.#origin = parseImportEndpoint(baseUrl);
    this.#token = token;
    this.#options = {
      timeoutMs: 30_000,
      attempts: 3,
      backoffMs: [500, 2000],
      mostBytes: 16 * 1024 * 1024,
      renew: () => Promise.resolve(undefined),
      ...options,
    };
  }

  setToken(token: string): void {
    this.#token = token;
  }

  async createSource(body: NewSource) {
    const { data, mayHaveRunBefore } = await this.#request("POST", "/sources", body);
    const read = newSource(data);
    if (!read) throw new ContextImportApiError(0, "sources: malformed response (no source)");
    // Whoever asks again is told of a known source, though it may have been made a moment ago.
    return { ...read, created: read.created || mayHaveRunBefore };
  }

  async listSources() {
    return reading(sources, await this.#ask("GET", "/sources")).sources;
  }

  async resolveSource(sourceId: string) {
    return reading(location, await this.#ask("POST", `${sourcePath(sourceId)}/resolve`, {}));
  }

  async compare(sourceId: string, entries: readonly ComparedFile[]) {
    return reading(comparison, await this.#ask("POST", `${sourcePath(sourceId)}/compare`, { entries }));
  }

  async createImport(sourceId: string, body: NewImport) {
    const read = newImport(await this.#ask("POST", `${sourcePath(sourceId)}/imports`, body));
    if (!read) throw new ContextImportApiError(0, "imports: malformed response (no import)");
    return read;
  }

  async listImports(sourceId: string, limit = 20) {
    const most = Math.max(1, Math.floor(limit));
    return reading(imports, await this.#ask("GET", `${sourcePath(sourceId)}/imports?limit=${most}`)).imports;
  }

  async reportFiles(importId: string, body: FileReport) {
    return reading(counts, await this.#ask("POST", `/imports/${encodeURIComponent(importId)}/files`, body));
  }

  async finish(importId: string, status: "completed" | "partial" | "cancelled" | "failed") {
    const path = `/imports/${encodeURIComponent(importId)}/finish`;
    return reading(finished, await this.#ask("POST", path, { status })).import;
  }

  /** The device forgets the source; its files stay. */
  async deleteSource(sourceId: string) {
    const read = reading(removed, await this.#ask("DELETE", sourcePath(sourceId)));
    return { ...read, source_id: read.source_id || sourceId };
  }

  async ensureFolder(dir: string): Promise<void> {
    const path = trimEnd(dir.replaceAll("\\", "/"), "/");
    const name = posix.basename(path);
    if (!path.includes("/") || ["", ".", ".."].includes(name))
      throw new ContextImportApiError(0, "ensureFolder: invalid directory");
    try {
      await this.#ask("POST", "/api/v1/file/folder", { path: posix.dirname(path), name });
    } catch (error) {
      // Some devices refuse to make a folder that is there.
      if (!isAnswered(error) || !(await this.#listed(path).catch(() => undefined))) throw error;
    }
  }

  /** "Could not tell" is an error, never "empty". */
  async isDirEmpty(dir: string): Promise<boolean> {
    const listed = await this.#listed(dir);
    return !listed || (listed.total === 0 && listed.content.length === 0);
  }

  /** Undefined when there is no such folder. */
  async #listed(path: string) {
    try {
      const listed = folder(await this.#ask("POST", "/api/v1/file/list", { path, index: 1, size: 1 }));
      if (listed) return listed;
    } catch (error) {
      if (isAnswered(error) && MISSING.includes(error.code)) return undefined;
      throw error;
    }
    throw new ContextImportApiError(0, "list: malformed response");
  }

  async #ask(method: string, route: string, body?: object): Promise<unknown> {
    return (await this.#request(method, route, body)).data;
  }

  /** Asks again with a new session when the device refuses this one, or can't be reached where it was. */
  async #request(method: string, route: string, body?: object): Promise<Answered> {
    const before = this.#origin;
    try {
      return await this.#send(method, route, body);
    } catch (error) {
      const code = error instanceof ContextImportApiError ? error.code : undefined;
      if (code !== 0 && code !== 401) throw error;
      const session = await this.#options.renew();
      if (!session) throw error;
      this.#origin = parseImportEndpoint(session.baseUrl);
      this.#token = session.accessToken;
      if (code === 0 && this.#origin === before) throw error;
      const { data } = await this.#send(method, route, body);
      return { data, mayHaveRunBefore: code === 0 };
    }
  }

  async #send(method: string, route: string, body?: object): Promise<Answered> {
    const { isOfDevice, timeoutMs, attempts, backoffMs, mostBytes } = this.#options;
    const url = this.#origin + (route.startsWith("/api/v1/") ? route : PREFIX + route);
    const json = body && JSON.stringify(body);
    let mayHaveRunBefore = false;
    let last = "";
    for (let attempt = 0; attempt < Math.max(1, attempts); attempt++) {
      if (attempt > 0) await pause(backoffMs[Math.min(attempt, backoffMs.length) - 1] ?? 0);
      if (!isOfDevice(this.#origin)) {
        last = "the address isn't one of this device";
        continue;
      }
      const result = await sendLocalHttp({
        url,
        method,
        headers: {
          authorization: `Bearer ${this.#token}`,
          accept: "application/json",
          ...(json !== undefined && { "content-type": "application/json" }),
        },
        ...(json !== undefined && { body: json }),
        timeoutMs,
        maxBytes: mostBytes,
        freshConnection: true,
      });
      if (result.ok && result.status < 500) return { data: dataOf(result.status, result.body), mayHaveRunBefore };
      last = result.ok ? `HTTP ${result.status}` : result.error;
      mayHaveRunBefore ||= result.ok || result.requestMayHaveReachedServer;
    }
    throw new ContextImportApiError(0, `network: ${last}`);
  }
}

type Answered = { data: unknown; mayHaveRunBefore: boolean };
const sourcePath = (sourceId: string) => `/sources/${encodeURIComponent(sourceId)}`;
const isAnswered = (error: unknown): error is ContextImportApiError =>
  error instanceof ContextImportApiError && error.code !== 0;

function dataOf(status: number, body: string): unknown {
  const parsed = readJson(body, (value) => value);
  const { code, data, msg, message } = isRecord(parsed) ? parsed : {};
  const said = [msg, message].find((word) => typeof word === "string");
  const isGood = status >= 200 && status < 300;
  if (typeof code === "number") {
    if (code === 200) return data;
    throw new ContextImportApiError(code, said ?? `code=${code}`, status);
  }
  if (isGood) return data ?? parsed;
  throw new ContextImportApiError(status, `HTTP ${status}`, status);
}

/** Whether the run was closed already, or its place has been built anew since it was looked at. */
export const isRunFinished = (error: unknown): boolean =>
  error instanceof ContextImportApiError && error.code === DEVICE_CODES.RUN_FINISHED;
