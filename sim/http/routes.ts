import { decodedPart } from "#shared/decoded-part.ts";
import type { Reader } from "#shared/readers.ts";
import { ourAddress } from "#shared/unconfirmed.ts";
import type { Incoming, Reply } from "./serve.ts";

type ParamNames<Path extends string> = Path extends `${string}:${infer Name}/${infer Rest}`
  ? Name | ParamNames<Rest>
  : Path extends `${string}:${infer Name}`
    ? Name
    : never;

export type Asked<Path extends string, Body> = Omit<Incoming, "body"> & {
  /** The ":name" segments of the path, decoded. */
  params: Record<ParamNames<Path>, string>;
  body: Body;
  /** The body as it came. */
  bytes: Buffer;
};

export type Method = "GET" | "HEAD" | "POST" | "PUT" | "PATCH" | "DELETE";

export type Route<Context> = {
  method: Method;
  segments: string[];
  run: (incoming: Incoming, params: Record<string, string>, context: Context) => Promise<Reply | "malformed">;
};

/** For an address that takes no JSON body. */
export const noBody: Reader<null> = () => null;

/**
 * Makes the entries of a route table. One endpoint is its address, the reader of its JSON body and what it does:
 *
 *   const route = routesOf<Home>();
 *   route("PATCH", "/api/v1/things/:id", record({ name: filledText(80) }), ({ params, body }, home) => …)
 */
export function routesOf<Context>() {
  return <const Path extends string, Body>(
    method: Method,
    path: Path,
    reader: Reader<Body>,
    answer: (asked: Asked<Path, Body>, context: Context) => Reply | Promise<Reply>,
  ): Route<Context> => ({
    method,
    segments: path.split("/"),
    run: async (incoming, params, context) => {
      const body = reader(reader === (noBody as unknown) ? undefined : jsonOf(incoming.body));
      if (body === undefined) return "malformed";
      return answer({ ...incoming, params, body, bytes: incoming.body }, context);
    },
  });
}

/** The entry for a request with the values of its path; undefined for an address that the table doesn't have. */
export function findRoute<Context>(
  table: readonly Route<Context>[],
  { method, path }: Pick<Incoming, "method" | "path">,
): { route: Route<Context>; params: Record<string, string> } | undefined {
  const asked = ourAddress(path).split("/");
  for (const route of table) {
    if (route.method !== method || route.segments.length !== asked.length) continue;
    const params = paramsOf(route.segments, asked);
    if (params) return { route, params };
  }
  return undefined;
}

function paramsOf(segments: string[], asked: string[]): Record<string, string> | undefined {
  const params: Record<string, string> = {};
  for (const [at, segment] of segments.entries()) {
    const value = asked[at] ?? "";
    if (!segment.startsWith(":")) {
      if (segment !== value) return undefined;
      continue;
    }
    const decoded = decodedPart(value);
    if (!decoded) return undefined;
    params[segment.slice(1)] = decoded;
  }
  return params;
}

function jsonOf(body: Buffer): unknown {
  try {
    return body.length ? JSON.parse(body.toString("utf8")) : undefined;
  } catch {
    return undefined;
  }
}
