import { anything, filledText, flag, from, plainRecord, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint, keptFor } from "../device.ts";
import { bucketsOf, storageOf } from "../figures.ts";
import { dropOwner, unbindState } from "../owner.ts";
import { firmwareOf } from "../firmware/service.ts";
import { ok } from "../replies.ts";
import { schedulesOf } from "../schedules/store.ts";
import { timeSettings, timezoneOf } from "../timezone.ts";
import { rememberedFor } from "../remembered.ts";

const light = rememberedFor("light", (): Record<string, unknown> => ({ mode: "brand-default" }));
type Usage = { domain: string; event_name: string; props: Record<string, unknown> };
/** What the user's computers have told of their use. */
export const usage = keptFor((): Usage[] => []);
const statistics = rememberedFor("statistics", () => ({ enabled: false }));

export const systemEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/system/device", noBody, (_, device) =>
    ok({
      device_sn: device.sn,
      device_name: device.name,
      model_name: "Tolv",
      ip_address1: device.host,
      ip_address2: "",
    }),
  ),
  endpoint(
    "PUT",
    "/api/v1/system/device/name",
    record({ name: from("device_name", filledText(200)) }),
    ({ body }, device) => {
      device.name = body.name;
      return ok();
    },
  ),
  endpoint("POST", "/api/v1/device/unbind", record({ id: from("operation_id", filledText(128)) }), (asked, device) => {
    dropOwner(device, asked.body.id);
    const { state, ble_advertising } = unbindState(device);
    return ok({ operation_id: asked.body.id, state, ble_advertising });
  }),
  endpoint("GET", "/api/v1/system/status", noBody, (_, { world }) => {
    const memory_total_bytes = 16 * 2 ** 30;
    // Somebody is always at work.
    const cpu_usage_percent = 7 + (Math.floor(world.now() / 5000) % 9);
    return ok({
      cpu_usage_percent,
      memory_usage_percent: 31,
      memory_used_bytes: memory_total_bytes * 0.31,
      memory_total_bytes,
    });
  }),
  endpoint("GET", "/api/v1/system/overview", noBody, async (_, device) =>
    ok({
      device_name: device.name,
      firmware_version: firmwareOf(device).version,
      uptime_seconds: Math.floor((device.world.now() - device.upSince) / 1000),
      storage: await storageOf(device),
    }),
  ),
  endpoint("GET", "/api/v1/system/network", noBody, (_, { host }) =>
    ok({
      interfaces: [
        { name: "wlan0", address: "", speed: "", status: "disconnected" },
        { name: "eth0", address: host, speed: "1000 Mb/s", status: "up" },
      ],
    }),
  ),
  endpoint("GET", "/api/v1/system/time", noBody, (_, device) => ok(timeSettings(device))),
  endpoint("PUT", "/api/v1/system/time", record({ timezone: text(100) }), ({ body }, device) => {
    // Tasks go on by the clock by which they were planned.
    const before = timezoneOf(device);
    for (const job of schedulesOf(device).jobs) job.timezone ??= before;
    const settings = Object.assign(timeSettings(device), body);
    schedulesOf(device).planAll();
    return ok(settings);
  }),
  endpoint("GET", "/api/v1/system/led-ambient", noBody, (_, device) => ok(light(device))),
  endpoint("PUT", "/api/v1/system/led-ambient", anything, ({ body }, device) => ok(Object.assign(light(device), body))),
  ...(["GET", "POST"] as const).map((method) =>
    endpoint(method, "/api/v1/file/storage/scan", noBody, async (_, device) =>
      ok({ status: "done", buckets: await bucketsOf(device), incomplete: false, skipped_count: 0 }),
    ),
  ),
  endpoint(
    "POST",
    "/api/v1/tracking/event",
    record({ domain: filledText(64), event_name: filledText(128), props: plainRecord }),
    ({ body }, device) => {
      const events = usage(device);
      events.push(body);
      if (events.length > 1000) events.shift();
      return ok();
    },
  ),
  endpoint("GET", "/api/v1/diagnostics/analysis-plan", noBody, (_, device) => ok(statistics(device))),
  endpoint("PUT", "/api/v1/diagnostics/analysis-plan", record({ enabled: flag }), ({ body }, device) =>
    ok(Object.assign(statistics(device), body)),
  ),
];
