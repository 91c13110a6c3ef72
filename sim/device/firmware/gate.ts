import { filledText, list, oneOf, optional, or, record, count } from "#shared/readers.ts";
import { inPlaceOfAnswer } from "../../http/faults.ts";
import { noBody, findRoute, routesOf } from "../../http/routes.ts";
import type { Incoming, Reply } from "../../http/serve.ts";
import type { Device, Way } from "../device.ts";
import { withoutEnvelope } from "../../other-forms.ts";
import { bearerOf } from "../tokens.ts";
import { shownComponents, shownModels } from "./packages.ts";
import { firmwareOf } from "./service.ts";

const endpoint = routesOf<Device>();
const ok = (data: unknown): Reply => ({ status: 200, json: { code: 0, message: "", data } });
const refused = (code: number, message: string): Reply => ({ status: 200, json: { code, message } });
const busy = refused(40_003, "previous task not finished");
const noRoom = refused(40_021, "insufficient storage");
const invalid = refused(40_011, "invalid package");

const V1 = "/morvane/ota/v1";
const V2 = "/morvane/ota/v2";
const mode = record({ mode: optional(oneOf("auto", "cached")) });
const firmware = record({ firmware_id: count });

const modelsOf = (device: Device) => {
  const { models, modelUpdate, tellsModelsAsOne } = firmwareOf(device);
  if (tellsModelsAsOne) {
    const update_available = models.some(({ status }) => status === "update_available");
    const current_version = update_available ? "2026.11" : "2026.12";
    return ok({ current_version, latest_version: "2026.12", update_available, update: modelUpdate });
  }
  return ok({ app_version: "2026.12", engine_version: "5", models: shownModels(models), update: modelUpdate });
};
const componentsOf = (device: Device) =>
  ok({ stale: false, components: shownComponents(firmwareOf(device).components) });

/** The firmware service has an envelope of its own and takes the account's cloud token. */
const firmwareEndpoints = [
  endpoint("GET", `${V1}/status`, noBody, (_asked, device) =>
    ok(
      device.upgrade === "idle"
        ? firmwareOf(device).status
        : { state: device.upgrade, busy: true, rebooting: false, current_version: "4.2.0" },
    ),
  ),
  endpoint("POST", `${V1}/firmware/check`, mode, (_asked, device) => {
    const { release } = firmwareOf(device);
    if (!release) return ok({ update_available: false });
    const { id, version, forced, notes } = release;
    return ok({ id, version, state: 1, force_update: forced, description: JSON.stringify(notes) });
  }),
  endpoint("POST", `${V1}/downloads`, firmware, ({ body }, device) => {
    const service = firmwareOf(device);
    if (service.isBusy) return busy;
    if (service.release?.id !== body.firmware_id) return invalid;
    if (device.room < 2.1e9) return noRoom;
    service.load();
    return ok({ status: "download_started" });
  }),
  endpoint("POST", `${V1}/upgrades`, firmware, ({ body }, device) => {
    const service = firmwareOf(device);
    if (service.isBusy) return busy;
    if (service.release?.id !== body.firmware_id || !service.isLoaded) return invalid;
    service.install();
    return ok({ status: "upgrade_started" });
  }),
  endpoint("POST", `${V2}/ai-models/check`, mode, (_asked, device) => modelsOf(device)),
  endpoint(
    "POST",
    `${V2}/ai-models/updates`,
    or(record({ model_ids: or(list(filledText(64)), []) }), { model_ids: [] }),
    ({ body }, device) => {
      const service = firmwareOf(device);
      if (service.isBusy) return busy;
      service.loadModels(body.model_ids.length ? body.model_ids : service.models.map(({ id }) => id));
      return modelsOf(device);
    },
  ),
  endpoint("POST", `${V1}/components/check`, mode, (_asked, device) => componentsOf(device)),
  endpoint("POST", `${V1}/components/updates`, record({ component_id: filledText(64) }), ({ body }, device) => {
    const service = firmwareOf(device);
    const found = service.components.find((one) => one.component_id === body.component_id);
    if (!found) return invalid;
    if (service.isBusy) return busy;
    service.loadComponent(found);
    return componentsOf(device);
  }),
  endpoint("POST", `${V1}/components/updates/cancel`, record({ component_id: filledText(64) }), ({ body }, device) => {
    const service = firmwareOf(device);
    const found = service.components.find(
      (one) => one.component_id === body.component_id && one.state === "downloading",
    );
    if (!found) return invalid;
    service.cancelComponent(found);
    return componentsOf(device);
  }),
];

export const firmwareGate =
  (device: Device, way: Way) =>
  async (incoming: Incoming): Promise<Reply | "cut"> => {
    if (!device.power.isOn) return "cut";
    const { method, path } = incoming;
    const fault = device.faults.take(method, path) ?? device.world.cuts.take(method, path);
    const found = findRoute(firmwareEndpoints, incoming);
    if (typeof fault === "object" && "hold" in fault) await device.world.holds.hold(fault.hold);
    // It wants the token in two places.
    const { authorization, token } = incoming.headers;
    const check = device.cloud.checkBearer(token === authorization ? bearerOf(authorization) : undefined, device.sn);
    let reply: Reply | "malformed" | "cut";
    if (fault === "reset") reply = "cut";
    else if (typeof fault === "object" && "status" in fault) reply = fault;
    else if (!found) reply = { status: 404, json: { code: 404, message: "not found" } };
    else if (check.verdict !== "owner") reply = { status: 401, json: { code: 401, message: "unauthorized" } };
    else {
      const told = await found.route.run(incoming, found.params, device);
      reply = device.world.otherForms && told !== "malformed" ? withoutEnvelope(told) : told;
    }
    if (reply === "malformed") reply = { status: 400, json: { code: 400, message: "malformed body" } };
    const executed = reply !== "cut" && reply.status < 400;
    reply = inPlaceOfAnswer(fault) ?? reply;
    device.world.journal.add({
      time: device.world.now(),
      at: device.sn,
      route: way,
      method,
      path,
      ...(incoming.search && { query: incoming.search }),
      ...(reply !== "cut" && { status: reply.status }),
      executed,
      ...(!found && { unknown: true }),
    });
    return reply;
  };
