import { count, filledText, flag, list, record } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Device, type Endpoint, endpoint, keptFor } from "../device.ts";
import { notFound, ok, refusal } from "../replies.ts";

const SMART_HOME = "/api/v1/hardware-connectors/smart-home";
const LOCAL = `${SMART_HOME}/local-service` as const;
const COMPUTERS = "/api/v1/hardware-connectors/powershell/computers";
const USAGE = `${COMPUTERS}/:node/agent-usage` as const;

const lamp = (id: string, display_name: string) => ({
  source_id: id,
  target_id: id,
  bridge_id: "local",
  display_name,
  domain: "light",
  imported: false,
  capabilities: ["on_off", "brightness"],
});

const stateOf = keptFor(() => ({
  isOn: false,
  devices: [lamp("light.hall", "Hall"), lamp("light.desk", "Desk lamp")],
  usage: new Map([["node-cellar", { enabled: true, revision: 3 }]]),
}));

const service = (device: Device) => ({
  service: "morvane-home-assistant.service",
  status: stateOf(device).isOn ? "active" : "inactive",
  matter_available: true,
});
const begun = (data: unknown) => ({ ...ok(data), status: 202 });
const isOff = refusal(409, "the service doesn't run", { type: "conflict" });

/** A Home Assistant on the device itself, and a computer in the cellar that works for agents. */
export const smartHomeEndpoints: Endpoint[] = [
  endpoint("GET", `${SMART_HOME}/devices`, noBody, (_, device) =>
    ok({ devices: stateOf(device).isOn ? stateOf(device).devices : [] }),
  ),
  endpoint(
    "PUT",
    `${SMART_HOME}/bridges/:id/import-selection`,
    record({ source_ids: list(filledText(256)) }),
    (asked, device) => {
      for (const one of stateOf(device).devices) one.imported = asked.body.source_ids.includes(one.source_id);
      return ok();
    },
  ),
  endpoint("POST", `${LOCAL}/:how`, noBody, ({ params }, device) => {
    const state = stateOf(device);
    if (params.how === "sync")
      return state.isOn ? begun({ bridge_id: "local", status: "synced", source_count: state.devices.length }) : isOff;
    state.isOn = params.how === "start";
    return begun(service(device));
  }),
  endpoint("POST", `${LOCAL}/matter/commission`, record({ code: filledText(256) }), ({ body }, device) => {
    const state = stateOf(device);
    if (!state.isOn) return isOff;
    state.devices.push(lamp(`light.matter_${state.devices.length}`, `Lamp ${body.code.slice(-4)}`));
    return begun({ status: "commissioned" });
  }),
  endpoint("GET", COMPUTERS, noBody, () =>
    ok({ enabled: true, computers: [{ node_id: "node-cellar", name: "Cellar", platform: "windows" }] }),
  ),
  endpoint("GET", USAGE, noBody, ({ params }, device) => {
    const usage = stateOf(device).usage.get(params.node);
    return usage ? ok(usage) : notFound("no such computer");
  }),
  endpoint("PATCH", USAGE, record({ enabled: flag, expected_revision: count }), ({ params, body }, device) => {
    const usage = stateOf(device).usage.get(params.node);
    if (!usage) return notFound("no such computer");
    if (usage.revision !== body.expected_revision) return refusal(409, "changed meanwhile", { type: "conflict" });
    return ok(Object.assign(usage, { enabled: body.enabled, revision: usage.revision + 1 }));
  }),
];
