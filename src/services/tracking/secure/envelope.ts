import { build } from "#src/constants/build.ts";
import { desktop } from "#src/utils/desktop.ts";
import { plainProperties } from "../plain-properties.ts";

export type TrackedEvent = { domain: string; name: string; properties: Readonly<Record<string, unknown>> };
type Identity = { userId?: string | undefined; sessionId?: string | undefined; deviceId?: string | undefined };

const SYSTEMS: Readonly<Record<string, string>> = { darwin: "macos", win32: "windows", linux: "linux" };

/** Where the user works; the same for events that go to a device. */
export const sourceLabel = (): "desktop" | "web" => (desktop() ? "desktop" : "web");

/** One event as the gateway wants it. */
export function buildEnvelope({ domain, name, properties }: TrackedEvent, appId: string, identity: Identity): string {
  const timestamp = Date.now();
  const source = sourceLabel();
  const { version } = build;
  const { userId, sessionId, deviceId } = identity;
  return JSON.stringify({
    appId,
    logId: crypto.randomUUID(),
    ...(userId && { userId }),
    ...(sessionId && { sessionId }),
    ...(deviceId && { deviceId }),
    timestamp,
    type: "manual",
    status: "reporting",
    retryCount: 0,
    common: { appId, platform: source, os: SYSTEMS[desktop()?.platform ?? ""] ?? "web", version },
    events: [
      {
        eventId: crypto.randomUUID(),
        eventType: "custom_event",
        timestamp,
        domain,
        properties: {
          event_name: name,
          ...plainProperties(properties),
          source,
          platform: source,
          client_version: version,
        },
        platform: source,
      },
    ],
  });
}
