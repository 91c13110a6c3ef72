import { build } from "#src/constants/build.ts";
import { call, run } from "../local-server/device-call.ts";
import type { LocalServerClient } from "../local-server/index.ts";
import { plainProperties } from "./plain-properties.ts";
import { sourceLabel } from "./secure/envelope.ts";

export async function sendEvent(
  client: LocalServerClient,
  domain: string,
  name: string,
  properties: Readonly<Record<string, unknown>>,
): Promise<void> {
  const place = sourceLabel();
  const props = { ...plainProperties(properties), source: place, platform: place, client_version: build.version };
  await run(client, call("POST", "/api/v1/tracking/event", { body: { domain, event_name: name, props } }));
}
