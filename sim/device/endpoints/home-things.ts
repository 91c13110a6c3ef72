import { randomUUID } from "node:crypto";
import { count, flag, openRecord, or, plainRecord, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { type Connection, thingsOf } from "../hardware/things.ts";
import { notFound, ok, refusal } from "../replies.ts";
import { thingRefusals } from "./hardware.ts";

const PRINTERS = "/api/v1/hardware-connectors/printers";
const CLIENTS = "/api/v1/hardware-connectors/client-devices";
const CONNECTIONS = "/api/v1/hardware/protocol/connections";
const SPEAKERS = "/api/v1/voice-endpoints";
const SECRETS = new Set(["access_code", "api_key", "secret"]);

/** What a device tells of something: never the secrets. */
const shown = <T extends Record<string, unknown>>(thing: T): T =>
  Object.fromEntries(Object.entries(thing).filter(([name]) => !SECRETS.has(name))) as T;
const created = (data: unknown) => ({ ...ok(data), status: 201 });

const printerDraft = openRecord({
  printer_id: text(64),
  name: text(80),
  provider: text(32),
  host: text(256),
  port: count,
  transport: text(16),
  allow_insecure_http: flag,
});
const connectionInput = openRecord({
  display_name: text(128),
  adapter_id: text(64),
  endpoint: text(512),
  username: text(256),
  secret: or(text(4096), ""),
});

/** What the server itself says when it is asked. */
function tested(device: Device, connection: Connection) {
  const { hostname: host, port } = new URL(String(connection["endpoint"]).replace(/^[a-z]+:/, "http:"));
  const answer = thingsOf(device).ask("server", { ...connection, host, port: Number(port) }, false);
  const status = typeof answer !== "string" ? "connected" : answer === "unreachable" ? "offline" : "needs_identity";
  return Object.assign(connection, { status, security_state: status === "connected" ? "verified" : "unknown" });
}

/** Printers, servers, speakers and computers that the user connects. */
export const homeThingEndpoints: Endpoint[] = [
  endpoint("GET", PRINTERS, noBody, (_, device) =>
    ok({ printers: [...thingsOf(device).printers.values()].map(shown) }),
  ),
  endpoint("POST", `${PRINTERS}/test-draft`, printerDraft, ({ body }, device) => {
    const things = thingsOf(device);
    const isPlain = body.transport === "http";
    if (isPlain && !body.allow_insecure_http)
      return refusal(400, "plain HTTP wasn't allowed", { type: "insecure_transport" });
    // None of the printers here knows HTTPS.
    if (body.transport === "https") return thingRefusals.unreachable;
    const known = things.printers.get(body.printer_id);
    const answer = things.ask("printer", body, known?.["host"] === body.host);
    if (typeof answer === "string") return thingRefusals[answer];
    const enabled = known?.enabled ?? false;
    const printer = {
      ...body,
      enabled,
      status: enabled ? "enabled" : "tested",
      capabilities: ["status", "print"],
      tls_fingerprint: body.provider === "bambu" ? "9F:41:7C" : undefined,
    };
    things.printers.set(body.printer_id, printer);
    return ok({ printer: shown(printer) });
  }),
  endpoint("PUT", `${PRINTERS}/:id/enabled`, record({ enabled: flag }), ({ params, body }, device) => {
    const printer = thingsOf(device).printers.get(params.id);
    if (!printer) return notFound("no such printer");
    return ok(shown(Object.assign(printer, { enabled: body.enabled, status: body.enabled ? "enabled" : "tested" })));
  }),
  endpoint("DELETE", `${PRINTERS}/:id`, noBody, ({ params }, device) =>
    thingsOf(device).printers.delete(params.id) ? ok() : notFound("no such printer"),
  ),

  endpoint("GET", CONNECTIONS, noBody, (_, device) =>
    ok({ connections: [...thingsOf(device).connections.values()].map(shown) }),
  ),
  endpoint("POST", CONNECTIONS, connectionInput, ({ body }, device) => {
    const { connections } = thingsOf(device);
    if ([...connections.values()].some(({ display_name }) => display_name === body.display_name))
      return refusal(409, "there is one of that name", { type: "conflict", reason: "display_name_conflict" });
    const connection = { ...body, connection_id: `connection-${randomUUID()}`, status: "untested" };
    connections.set(connection.connection_id, connection);
    return created(shown(connection));
  }),
  endpoint("GET", `${CONNECTIONS}/:id`, noBody, ({ params }, device) => {
    const connection = thingsOf(device).connections.get(params.id);
    return connection ? ok(shown(connection)) : notFound("no such connection");
  }),
  endpoint("PUT", `${CONNECTIONS}/:id`, connectionInput, ({ params, body }, device) => {
    const connection = thingsOf(device).connections.get(params.id);
    if (!connection) return notFound("no such connection");
    return ok(shown(Object.assign(connection, { ...body, secret: body.secret || connection["secret"] })));
  }),
  endpoint("POST", `${CONNECTIONS}/:id/test`, noBody, ({ params }, device) => {
    const connection = thingsOf(device).connections.get(params.id);
    return connection ? ok(shown(tested(device, connection))) : notFound("no such connection");
  }),
  endpoint("DELETE", `${CONNECTIONS}/:id`, noBody, ({ params }, device) =>
    thingsOf(device).connections.delete(params.id) ? ok() : notFound("no such connection"),
  ),

  endpoint("GET", SPEAKERS, noBody, (_, device) => ok({ endpoints: [...thingsOf(device).speakers.values()] })),
  endpoint("POST", `${SPEAKERS}/pairing-sessions`, record({ default_agent_id: text(128) }), ({ body }, device) => {
    const { code, until } = thingsOf(device).openPairing(body.default_agent_id, device.world.now());
    return created({
      pairing_session_id: code,
      pairing_endpoints: [`http://192.168.1.20:${device.port}/api/v1/voice-terminal/v1/pair`],
      expires_at: new Date(until).toISOString(),
    });
  }),
  endpoint("PUT", `${SPEAKERS}/:id`, record({ display_name: text(80) }), ({ params, body }, device) => {
    const speaker = thingsOf(device).speakers.get(params.id);
    return speaker ? ok(Object.assign(speaker, body)) : notFound("no such speaker");
  }),
  endpoint("POST", `${SPEAKERS}/:id/mute`, record({ muted: flag }), ({ params, body }, device) => {
    const speaker = thingsOf(device).speakers.get(params.id);
    return speaker ? ok(Object.assign(speaker, { software_muted: body.muted })) : notFound("no such speaker");
  }),
  endpoint("DELETE", `${SPEAKERS}/:id`, noBody, ({ params }, device) =>
    thingsOf(device).speakers.delete(params.id) ? ok() : notFound("no such speaker"),
  ),

  endpoint("GET", "/api/v1/hardware-connectors/pc-nodes", noBody, () => ok({ nodes: [] })),
  endpoint("GET", CLIENTS, or(plainRecord, {}), (_, device) =>
    ok({
      schema_version: "1",
      capability: "hardware.client_devices.v1",
      partial: false,
      devices: [
        {
          device_id: "phone-1",
          device_type: "phone",
          display_name: "Robin’s phone",
          platform: "Android",
          status: "online",
          last_seen_at_ms: device.world.now(),
        },
      ],
    }),
  ),
];
