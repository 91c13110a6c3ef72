import { randomUUID } from "node:crypto";
import { count, filledText, flag, list, record } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { notFound, ok, refusal } from "../replies.ts";
import { rememberedFor } from "../remembered.ts";

const SMART_HOME = "/api/v1/hardware-connectors/smart-home";
const LOCAL = `${SMART_HOME}/local-service` as const;
const DISCOVERY = `${SMART_HOME}/bridges/discovery-sessions` as const;
const LOGINS = `${SMART_HOME}/bridges/authorization-sessions` as const;
const SIGN_IN = "/sim/home-assistant";
const CELLAR = "node-cellar";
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

const outside = { ...lamp("light.porch", "Porch"), bridge_id: "outside" };
const isOutside = ({ bridge_id }: typeof outside) => bridge_id === outside.bridge_id;

const stateOf = rememberedFor("smart home", () => ({
  logins: new Map<string, { state: string; code: string; status: string }>(),
  isOn: false,
  devices: [lamp("light.hall", "Hall"), lamp("light.desk", "Desk lamp")],
  computer: "Cellar",
  usage: new Map([[CELLAR, { enabled: true, revision: 3 }]]),
}));

function takeIn(device: Device): void {
  const { devices } = stateOf(device);
  if (!devices.some(isOutside)) devices.push({ ...outside });
}

const service = (device: Device) => ({
  service: "morvane-home-assistant.service",
  status: stateOf(device).isOn ? "active" : "inactive",
  matter_available: true,
});
const begun = (data: unknown) => ({ ...ok(data), status: 202 });
const isOff = refusal(409, "the service doesn't run", { type: "conflict" });

function signIn(device: Device, origin: string, asker: string | undefined) {
  const [id, state, code] = Array.from({ length: 3 }, () => randomUUID()) as [string, string, string];
  stateOf(device).logins.set(id, { state, code, status: "pending" });
  // The pages' own address, or in the application one that is never asked.
  const redirect_uri = asker?.startsWith("http:") ? `${asker}/` : "https://app.invalid/home-assistant";
  const query = new URLSearchParams({ redirect_uri, state, code });
  const authorize_url = `${origin}${SIGN_IN}?${query.toString()}`;
  return { ...ok({ authorization_session_id: id, authorize_url, expires_at: "2099-01-01T00:00:00Z" }), status: 201 };
}

/** The page on which a Home Assistant asks its owner. */
export const homeAssistantPage: Endpoint = endpoint("GET", SIGN_IN, noBody, ({ query }) => {
  const [callback, state, code] = ["redirect_uri", "state", "code"].map((name) =>
    encodeURIComponent(query.get(name) ?? ""),
  );
  const to = (answer: string) => `${decodeURIComponent(callback ?? "")}?state=${state}&${answer}`.replaceAll('"', "");
  const html = `<!doctype html><link rel="icon" href="data:,"><title>Home Assistant</title><h1>Summer house</h1><a href="${to(`code=${code}`)}">Allow</a> <a href="${to("error=access_denied")}">Refuse</a>`;
  return { status: 200, headers: { "content-type": "text/html; charset=utf-8" }, bytes: html };
});

/** A Home Assistant on the device itself, and a computer in the cellar that works for agents. */
export const smartHomeEndpoints: Endpoint[] = [
  endpoint("GET", `${SMART_HOME}/devices`, noBody, (_, device) =>
    ok({ devices: stateOf(device).devices.filter(({ bridge_id }) => stateOf(device).isOn || bridge_id !== "local") }),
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
  endpoint("POST", `${SMART_HOME}/bridges/:id/sync`, noBody, (_, device) => {
    takeIn(device);
    return begun({ status: "synced" });
  }),
  endpoint("POST", DISCOVERY, noBody, () => ({ ...ok({ discovery_session_id: "d1", expires_at: "" }), status: 201 })),
  endpoint("GET", `${DISCOVERY}/:id`, noBody, (_, device) => {
    const origin = `http://${device.host}:${device.port}`;
    return ok({
      candidates: [{ candidate_id: "ha", instance_uuid: "u", display_name: "Summer house", origin, expires_at: "" }],
    });
  }),
  endpoint("DELETE", `${DISCOVERY}/:id`, noBody, () => ok()),
  endpoint("POST", LOGINS, record({ origin: filledText(512) }), ({ body, headers }, device) =>
    signIn(device, body.origin, headers.origin),
  ),
  endpoint("POST", `${SMART_HOME}/bridges/:id/reauthorize`, noBody, ({ params, headers }, device) =>
    params.id === outside.bridge_id && stateOf(device).devices.some(isOutside)
      ? signIn(device, `http://${device.host}:${device.port}`, headers.origin)
      : notFound("no such bridge"),
  ),
  endpoint(
    "POST",
    `${LOGINS}/:id/callback`,
    record({ code: filledText(512), state: filledText(512) }),
    (asked, device) => {
      const login = stateOf(device).logins.get(asked.params.id);
      if (!login) return notFound("no such sign-in");
      login.status = login.code === asked.body.code && login.state === asked.body.state ? "authorized" : "failed";
      // One that doesn't name its bridge can't be told to take the lamps in.
      if (device.world.otherForms && login.status === "authorized") takeIn(device);
      return begun({});
    },
  ),
  endpoint("GET", `${LOGINS}/:id`, noBody, ({ params }, device) =>
    ok({ status: stateOf(device).logins.get(params.id)?.status, bridge_id: "outside" }),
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
  endpoint("GET", COMPUTERS, noBody, (_, device) =>
    ok({ enabled: true, computers: [{ node_id: CELLAR, name: stateOf(device).computer, platform: "windows" }] }),
  ),
  endpoint(
    "PATCH",
    "/api/v1/hardware-connectors/pc-nodes/:node",
    record({ display_name: filledText(80) }),
    (asked, device) => {
      if (asked.params.node !== CELLAR) return notFound("no such computer");
      stateOf(device).computer = asked.body.display_name;
      return ok();
    },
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
