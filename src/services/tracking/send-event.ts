import { build } from "#src/constants/build.ts";
import { desktop } from "#src/utils/desktop.ts";
import { call, run } from "../local-server/device-call.ts";
import type { LocalServerClient } from "../local-server/index.ts";

/** Ids, versions and words of the program; no name, address or sentence looks like one. */
const PLAIN = /^[A-Za-z0-9][\w.:-]{0,127}$/;

/** What may be said of an event: numbers, switches and plain words. */
export const plainProperties = (properties: Readonly<Record<string, unknown>>): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(properties).filter(([, value]) =>
      typeof value === "string" ? PLAIN.test(value) : typeof value === "boolean" || Number.isFinite(value),
    ),
  );

export async function sendEvent(
  client: LocalServerClient,
  domain: string,
  name: string,
  properties: Readonly<Record<string, unknown>>,
): Promise<void> {
  const place = desktop() ? "desktop" : "web";
  const props = { ...plainProperties(properties), source: place, platform: place, client_version: build.version };
  await run(client, call("POST", "/api/v1/tracking/event", { body: { domain, event_name: name, props } }));
}
