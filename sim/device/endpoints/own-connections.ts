import { flag, isRecord, list, optional, or, plainRecord, record, text } from "#shared/readers.ts";
import { trimEnd } from "#shared/trim-end.ts";
import { noBody } from "../../http/routes.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { headersOf, listTools, type Tool } from "../mcp-client.ts";
import { rememberedFor } from "../remembered.ts";
import { ok, refusal } from "../replies.ts";
import { bearerOf, grantOf } from "../tokens.ts";

const CUSTOM = "/api/v1/connectors/custom-local";
type Fields = Record<string, unknown>;
/** With its credential, which nobody ever gets back. */
type Held = { revision: number; connection: Fields; tools: Tool[]; code?: string };
const held = rememberedFor("own connections", () => new Map<string, Held>());

/** The only program that is there. Whatever else is to be started doesn't exist. */
const DEMO: Tool[] = ["list_notes", "read_note"].map((name) => ({
  name,
  description: "From the demonstration program",
  risk_level: "read",
  source: "mcp",
}));
const started: string[][] = [];
/** The command lines that this home's devices were asked to start. */
export const startedPrograms = (): readonly string[][] => started;

class Unreachable extends Error {}

async function toolsOf(connection: Fields): Promise<Tool[]> {
  const { kind, transport, bridge_config: bridge, url, base_url, endpoint_path } = connection;
  const { command = "", args = [] } = isRecord(bridge) ? bridge : {};
  if (kind === "custom_mcp" && (transport === "stdio" || (transport === "local_desktop" && command))) {
    started.push([String(command), ...(Array.isArray(args) ? args.map(String) : [])]);
    if (command === "demo-tools") return DEMO;
    throw new Unreachable();
  }
  try {
    if (kind === "custom_mcp") return await listTools(String(url), headersOf(connection));
    const address = new URL(
      `${trimEnd(String(base_url), "/")}${typeof endpoint_path === "string" ? endpoint_path : "/"}`,
    );
    await fetch(address, { headers: headersOf(connection), signal: AbortSignal.timeout(3000), redirect: "manual" });
    return [];
  } catch {
    throw new Unreachable();
  }
}

/** What the device knows of a server. One that it has never had itself comes from the cloud, without its credential. */
async function entryOf(device: Device, subject: string, id: string, refresh: boolean): Promise<Fields | undefined> {
  const known = held(device).get(id);
  const stored = device.cloud.ownConnection?.(subject, id);
  if (!stored) {
    held(device).delete(id);
    return undefined;
  }
  const own = known ?? { revision: Number(stored["sync_revision"]) || 1, connection: stored, tools: [] };
  if (!known || refresh) {
    delete own.code;
    await toolsOf(own.connection).then(
      (tools) => (own.tools = tools),
      () => (own.code = "unreachable"),
    );
    held(device).set(id, own);
  }
  return {
    id,
    revision: String(own.revision),
    status: "active",
    ready: own.code === undefined,
    tool_defs: own.tools,
    ...(own.code && { code: own.code }),
  };
}

/** How many tools agents have of a connection that its owner has set up. */
export async function toolsOfOwn(device: Device, bearer: string | undefined, id: string): Promise<number> {
  const entry = await entryOf(device, grantOf(device, bearer)?.subject ?? "", id, false);
  return entry?.["ready"] ? Math.max(1, (entry["tool_defs"] as unknown[]).length) : 0;
}

export const ownConnectionEndpoints: Endpoint[] = [
  endpoint("GET", `${CUSTOM}/capabilities`, noBody, (_asked, { chat }) =>
    ok({
      capabilities: chat.traits.switchesOnly
        ? []
        : [
            "custom_mcp_device_catalog_v1",
            "custom_connector_local_management_v1",
            "custom_connector_device_url_diagnostic_v1",
          ],
    }),
  ),
  endpoint(
    "POST",
    `${CUSTOM}/catalog`,
    record({ connection_ids: or(list(text(128), 256), []), refresh: or(flag, false) }),
    async ({ body, headers }, device) => {
      const subject = grantOf(device, bearerOf(headers.authorization))?.subject ?? "";
      const all = await Promise.all(body.connection_ids.map((id) => entryOf(device, subject, id, body.refresh)));
      return ok({ connections: all.filter(Boolean) });
    },
  ),
  endpoint("POST", `${CUSTOM}/test`, record({ connection: plainRecord }), async ({ body }) =>
    toolsOf(body.connection).then(
      (tool_defs) => ok({ code: "ok", tool_defs }),
      () => ok({ code: "unreachable" }),
    ),
  ),
  endpoint(
    "POST",
    `${CUSTOM}/save`,
    record({
      id: optional(text(128)),
      expected_revision: optional(text(128)),
      creation_key: optional(text(128)),
      reuse_saved_credentials: or(flag, false),
      connection: plainRecord,
    }),
    async ({ body, headers }, device) => {
      const subject = grantOf(device, bearerOf(headers.authorization))?.subject ?? "";
      const before = body.id ? held(device).get(body.id) : undefined;
      if (before && String(before.revision) !== body.expected_revision) return refusal(409, "changed meanwhile");
      const { secret, auth_headers } = before?.connection ?? {};
      const kept = body.reuse_saved_credentials ? { secret, auth_headers } : {};
      const connection = { ...kept, ...body.connection };
      const revision = (before?.revision ?? 0) + 1;
      const payload = { ...connection, sync_revision: String(revision) };
      const saved = device.cloud.saveOwnConnection?.(subject, payload, { id: body.id, key: body.creation_key });
      if (!saved) return refusal(409, "the cloud doesn't take it");
      const own: Held = { revision, connection, tools: [] };
      await toolsOf(connection).then(
        (tools) => (own.tools = tools),
        () => (own.code = "unreachable"),
      );
      held(device).set(String(saved["id"]), own);
      return ok({
        connection: saved,
        revision: String(revision),
        local_synced: true,
        device_ready: own.code === undefined,
        tool_defs: own.tools,
      });
    },
  ),
  endpoint("POST", `${CUSTOM}/diagnose-url`, plainRecord, async ({ body }) => {
    const [whole, base = "", path = ""] = [body["url"], body["base_url"], body["endpoint_path"]].map((one) =>
      typeof one === "string" ? one : undefined,
    );
    const address = whole ?? `${base}${path}`;
    const url = URL.parse(address);
    const isAgreed = url?.protocol === "https:" || body["insecure_transport_confirmed"] === true;
    if (!url || !["http:", "https:"].includes(url.protocol) || !isAgreed)
      return ok({ valid: false, reachable: false, url: address });
    const answer = await fetch(url, { signal: AbortSignal.timeout(3000), redirect: "manual" }).catch(() => undefined);
    return ok({ valid: true, reachable: !!answer, url: url.href, ...(answer && { status_code: answer.status }) });
  }),
];
