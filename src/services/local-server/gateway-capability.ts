import { BoundedMap } from "#shared/bounded-map.ts";
import { announcedWebService } from "#shared/device-contracts.ts";
import { isRecord, readJson } from "#shared/readers.ts";
import { localHttp } from "#src/utils/http/local-http/index.ts";
import { isRecent } from "#src/utils/is-recent.ts";
import { OneForAll } from "#src/utils/one-for-all.ts";
import { type ClientAddress, routed } from "./device-address.ts";

const KEPT_MS = 60_000;

type Known = { at: number; entry: unknown };

const known = new BoundedMap<string, Known>(64);
const asking = new OneForAll<unknown>();
const keyOf = ({ deviceSn, baseUrl }: ClientAddress) => JSON.stringify([deviceSn, baseUrl]);

/** What the device's gateway says of its web service; undefined when it has none. */
export async function gatewayCapability(client: ClientAddress): Promise<unknown> {
  const key = keyOf(client);
  const before = known.get(key);
  if (before && isRecent(before.at, KEPT_MS)) return before.entry;
  return asking.run(key, () => ask(client, key));
}

async function ask(client: ClientAddress, key: string): Promise<unknown> {
  const result = await localHttp({
    ...routed(client, "/gateway/v1/capabilities"),
    timeoutMs: 3000,
    maxBytes: 65_536,
  });
  if (!result.ok) return undefined;
  const bridge = result.status === 200 ? readJson(result.body, announcedWebService) : undefined;
  const entry = isRecord(bridge) && bridge["prefix"] === "/bridge" ? bridge : undefined;
  known.set(key, { at: Date.now(), entry });
  return entry;
}

/** The last word of the gateway, without asking it. */
export const knownGatewayCapability = (client: ClientAddress): unknown => known.get(keyOf(client))?.entry;
