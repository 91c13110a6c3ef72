import { noBody, findRoute, routesOf } from "../http/routes.ts";
import type { Incoming, Reply } from "../http/serve.ts";
import type { Device, Way } from "./device.ts";
import { bearerOf } from "./tokens.ts";

const endpoint = routesOf<Device>();
const ok = (data: unknown): Reply => ({ status: 200, json: { code: 0, message: "", data } });

/** The firmware service has an envelope of its own and takes the account's cloud token. */
const firmwareEndpoints = [
  endpoint("GET", "/morvane/ota/v1/status", noBody, (_asked, device) =>
    ok({ state: device.upgrade, busy: device.upgrade !== "idle", rebooting: false, current_version: "4.2.0" }),
  ),
];

export const firmwareGate =
  (device: Device, way: Way) =>
  async (incoming: Incoming): Promise<Reply | "cut"> => {
    if (!device.power.isOn) return "cut";
    const found = findRoute(firmwareEndpoints, incoming);
    const check = device.cloud.checkBearer(bearerOf(incoming.headers.authorization), device.sn);
    let reply: Reply | "malformed";
    if (!found) reply = { status: 404, json: { code: 404, message: "not found" } };
    else if (check.verdict !== "owner") reply = { status: 401, json: { code: 401, message: "unauthorized" } };
    else reply = await found.route.run(incoming, found.params, device);
    if (reply === "malformed") reply = { status: 400, json: { code: 400, message: "malformed body" } };
    device.world.journal.add({
      time: device.world.now(),
      at: device.sn,
      route: way,
      method: incoming.method,
      path: incoming.path,
      ...(incoming.search && { query: incoming.search }),
      status: reply.status,
      executed: reply.status < 400,
      ...(!found && { unknown: true }),
    });
    return reply;
  };
