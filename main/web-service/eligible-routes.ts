import { decodedPart } from "#shared/decoded-part.ts";
import type { ReplacementContract } from "#shared/device-contracts.ts";
import { REQUEST_METHODS } from "../device/device-request.ts";
import type { WebServiceOperation } from "./operation.ts";

type Route = { methods: readonly string[]; path: string; allows?: (query: URLSearchParams) => boolean };

const within = (query: URLSearchParams, name: string, most: number) => {
  const value = query.get(name) ?? "";
  return /^[1-9]\d*$/.test(value) && Number(value) <= most;
};

/** Where each of the newer forms is asked for. A segment with ":" stands for any one. */
const CONTRACT_ROUTES: Record<ReplacementContract, Route> = {
  "file.recent-activity.v1": {
    methods: ["GET"],
    path: "/api/v1/file/recent-activity",
    allows: (query) => within(query, "limit", 50),
  },
  "file.bookmarks.v1": { methods: ["PUT", "DELETE"], path: "/api/v1/file/bookmarks" },
  "file.semantic-search.v1": { methods: ["POST"], path: "/api/v1/file/semantic-search" },
  "file.path-access.v1": { methods: ["PUT"], path: "/api/v1/file/access-rules" },
  "chat.session-clear.v1": { methods: ["POST"], path: "/api/v1/chat/agents/:agent/sessions/:session/clear" },
};

/**
 * The parts of the device's API that its web service carries. Signing in, the grants of that and the device's own
 * reports stay on the established way.
 */
const FAMILIES = new Set(
  (
    "agent agents album app-shares apps browser channel chat connectors context-import cron dav device file hardware " +
    "hardware-connectors media meeting meetings native-apps onboarding skills store system tv voice-endpoints"
  ).split(" "),
);

/** An address lands in logs on its way; what lets somebody in has no place there. */
const SENSITIVE = new Set(["token", "access_token", "refresh_token", "authorization", "password", "secret", "api_key"]);

const CONTROL = /\p{Cc}/u;
const FORBIDDEN = /[\s\\#]|%2f|%5c/iu;
const BEARER = /^Bearer \S+$/i;

export type Asked = Pick<WebServiceOperation, "method" | "path" | "headers" | "requiredContract"> & {
  /** Where the request has its authorization from. */
  authSource: "device-storage" | "caller";
  skipAuth?: boolean;
};

/** Whether the device's web service may get the request at all. */
export function webServiceRouteEligible({
  method,
  path,
  headers,
  requiredContract,
  authSource,
  skipAuth,
}: Asked): boolean {
  if (skipAuth || authSource !== "device-storage") return false;
  const named = new Map(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));
  if (!BEARER.test(named.get("authorization") ?? "") || named.has("x-cloud-authorization")) return false;

  const mark = path.indexOf("?");
  const plain = mark < 0 ? path : path.slice(0, mark);
  const query = new URLSearchParams(mark < 0 ? "" : path.slice(mark));
  if (!plain.startsWith("/api/v1/") || CONTROL.test(path) || FORBIDDEN.test(plain)) return false;
  if ([...query.keys()].some((key) => SENSITIVE.has(key.toLowerCase()))) return false;
  const segments = plain.slice(1).split("/").map(decodedPart);
  if (!segments.every((segment) => segment && segment !== "." && segment !== ".." && !CONTROL.test(segment)))
    return false;

  if (!requiredContract) return REQUEST_METHODS.has(method) && FAMILIES.has(segments[2] ?? "");
  const route = CONTRACT_ROUTES[requiredContract];
  const expected = route.path.slice(1).split("/");
  return (
    route.methods.includes(method) &&
    (route.allows?.(query) ?? true) &&
    expected.length === segments.length &&
    expected.every((part, at) => part.startsWith(":") || part === segments[at])
  );
}
