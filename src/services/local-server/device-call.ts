import type { Reader } from "#shared/readers.ts";
import { raceLocalServerRequestWithAbort } from "./abort.ts";
import { LIST_ANSWER } from "./answer-limits.ts";
import type { LocalServerCore, RawFetchOptions } from "./core.ts";
import { invalidAnswer } from "./errors.ts";
import type { SseOptions } from "./events/event-stream.ts";
import { requestScope } from "./request-scope.ts";

type Method = "GET" | "POST" | "PUT" | "PATCH" | "DELETE";

/** What a caller may say about any call. */
export type CallLimits = Pick<RawFetchOptions, "timeoutMs" | "signal">;

type CallOptions<T> = Omit<RawFetchOptions, "path" | "method" | "withAuth"> & {
  /** Makes the method's result of the answer's data. Without it the method answers nothing. */
  reads?: Reader<T>;
  /** What the failure says when the data can't be read. */
  unreadable?: string;
  /** What the caller gets to see of a failure: another error to throw. */
  failure?: (error: unknown) => unknown;
  /** Makes it an operation that reports its progress while it runs. */
  events?: SseOptions | undefined;
};

/** One call of a device's API, as plain data. Nothing has been sent by it. */
export type DeviceCall<T = unknown> = CallOptions<T> & { method: Method; path: string };

/**
 *   getNetwork: () => call("GET", "/api/v1/system/network", { reads: network }),
 *   renameThing: (id: string, name: string) => call("PUT", path`/api/v1/things/${id}`, { body: { name } }),
 */
export const call = <T = void>(method: Method, path: string, options: CallOptions<T> = {}): DeviceCall<T> => ({
  ...options,
  method,
  path,
});

type CallTable = Record<string, (...args: never[]) => DeviceCall>;
type Methods<Table extends CallTable> = {
  [Name in keyof Table]: Table[Name] extends (...args: infer Args) => DeviceCall<infer T>
    ? (...args: Args) => Promise<T>
    : never;
};

/** Turns a table of calls into the methods of a client. */
export const domain =
  <Table extends CallTable>(table: Table) =>
  (core: LocalServerCore): Methods<Table> => {
    const methods = Object.entries(table).map(([name, describe]) => [
      name,
      async (...args: never[]) => run(core, describe(...args)),
    ]);
    return Object.fromEntries(methods) as Methods<Table>;
  };

/** The one road of all calls: token, request, reading. What began under a session that has ended is dropped. */
export async function run<T>(core: LocalServerCore, described: DeviceCall<T>): Promise<T> {
  const { reads, unreadable = "unexpected answer of the device", failure, events, ...request } = described;
  const { isCurrent, requireCurrent } = requestScope(core, request.isCurrent);
  try {
    requireCurrent();
    const signal = request.signal ?? events?.signal;
    await raceLocalServerRequestWithAbort(() => core.ensureAuth({ timeoutMs: request.timeoutMs }), signal);
    requireCurrent();
    const data = await (events
      ? core.sseRequest(request.method, request.path, request.body, events)
      : core.rawFetch({ ...request, maxBytes: request.maxBytes ?? LIST_ANSWER, withAuth: true, isCurrent }));
    const result = reads?.(data);
    if (reads && result === undefined) throw invalidAnswer(unreadable);
    return result as T;
  } catch (error) {
    throw failure ? failure(error) : error;
  }
}

/** A device path, with or without a query, whose filled-in parts stay one piece each, whatever they hold. */
export function path(parts: TemplateStringsArray, ...segments: (string | number)[]): string {
  return String.raw({ raw: parts }, ...segments.map(segmentOf));
}

function segmentOf(value: string | number): string {
  const text = String(value);
  // Those would name another address than the one that is meant.
  if (text === "" || text === "." || text === "..") throw new Error("an id is missing in the address of a device call");
  return encodeURIComponent(text);
}

type QueryValue = string | number | boolean | undefined | null;

/**
 * The path with these parameters in this order. Absent and empty ones are left out, since a list's end is an empty
 * place to go on from; lists give one parameter for each entry.
 */
export function withQuery(path: string, parameters: Record<string, QueryValue | readonly QueryValue[]>): string {
  const pairs = Object.entries(parameters).flatMap(([name, value]) =>
    [value].flat().flatMap((one) => (one === undefined || one === null || one === "" ? [] : [[name, String(one)]])),
  );
  if (!pairs.length) return path;
  return `${path}${path.includes("?") ? "&" : "?"}${new URLSearchParams(pairs).toString()}`;
}
