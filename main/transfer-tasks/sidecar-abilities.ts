import { CLIENT_REFS, SIDECAR_FEATURES } from "#shared/transfer/sidecar-protocol.ts";
import type { TaskRouteLease } from "./route-leases.ts";

const FEATURES = SIDECAR_FEATURES;

type Params = Readonly<Record<string, unknown>>;
type Entry = { growing?: boolean; mode?: number };

function neededFor({ entries, clientRef = "" }: Params, { route }: TaskRouteLease): string[] {
  const needed: string[] = [FEATURES.route];
  if (route.apiPrefix !== "") needed.push(FEATURES.bridgeRoute);
  if (String(clientRef).startsWith(CLIENT_REFS.album)) needed.push(FEATURES.clientRef, FEATURES.serverPath);
  if (!Array.isArray(entries)) return needed;
  needed.push(FEATURES.entries);
  const files = entries as readonly Entry[];
  if (files.some(({ mode }) => mode !== undefined)) needed.push(FEATURES.entryModes);
  if (files.some(({ growing }) => growing))
    needed.push(FEATURES.taskKey, FEATURES.growing, FEATURES.finish, FEATURES.sealed);
  return needed;
}

/**
 * A command that moves bytes, with the way that it takes. The process may be another one than ours: it gets nothing that
 * it doesn't know, and nothing begins that it would do otherwise.
 */
export function routedParams(params: Params, lease: TaskRouteLease, features: ReadonlySet<string>): Params {
  const missing = neededFor(params, lease).find((feature) => !features.has(feature));
  if (missing) throw new Error(`TASK_ROUTE_UNSUPPORTED: sidecar binary lacks ${missing}`);
  const { clientRef, ...others } = params;
  const isNamed = params["entries"] !== undefined || features.has(FEATURES.clientRef);
  return {
    ...others,
    ...(clientRef !== undefined && isNamed && { clientRef }),
    route: lease.route,
    authToken: lease.authToken,
    ...(features.has(FEATURES.fileRoute) && { fileRouteId: lease.fileRoute.id }),
  };
}
