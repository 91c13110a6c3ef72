import { either, filledText, plainRecord, record, whole } from "#shared/readers.ts";
import { noBody } from "../../../http/routes.ts";
import { Refusal } from "../../envelopes.ts";
import { bearerOfAnyFamily, family } from "../../families.ts";
import { opened } from "../endpoints.ts";
import { Page, withPages } from "../pages.ts";
import { type CustomRecord, withoutOwner } from "./custom-connections.ts";
import { compare, readOpenApi } from "./open-api.ts";
import { draftOf, TEMPLATES } from "./templates.ts";

const BASE = "/agent/v1/api/connectors";
const CUSTOM = `${BASE}/custom-connections`;
const INTENTS = `${CUSTOM}/creation-intents/:key`;
const PUBLICATION = `${BASE}/publications/:id`;
/** What a client can rely on when it creates. */
const PROTOCOL = {
  creation_intent_supported: true,
  creation_intent_registration_required: true,
  creation_intent_legacy_seal_supported: true,
};

type Fields = Record<string, unknown>;
const endpointsOf = (record: Fields) => (Array.isArray(record["endpoints"]) ? (record["endpoints"] as Fields[]) : []);
const textOf = (value: unknown) => (typeof value === "string" ? value : "");

async function imported(asked: Fields) {
  const address = textOf(asked["schema_url"]);
  const load = async () => (await fetch(address, { signal: AbortSignal.timeout(3000) })).text();
  const content = textOf(asked["schema_content"]) || (address && (await load().catch(() => "")));
  if (!content) throw new Refusal("bad_request", "openapi_unreachable");
  return readOpenApi(content, asked);
}

async function previewOf(connection: CustomRecord, asked: Fields) {
  const draft = await imported(asked);
  const known = endpointsOf(connection);
  const rollback_preview = { endpoints: known, tool_defs: connection["tool_defs"] ?? [] };
  return { draft, diff: compare(known, draft.endpoints), rollback_preview, conflict_count: 0 };
}

export const customConnections = family(bearerOfAnyFamily, withPages, (route) => [
  route("GET", CUSTOM, noBody, ({ query }, { cloud, account }) => {
    const [kind, wanted] = [query.get("kind"), query.get("q")?.trim().toLowerCase() ?? ""];
    const size = Math.min(Math.max(Number(query.get("page_size")) || 24, 1), 100);
    const start = Number(query.get("cursor") ?? 0) || 0;
    const found = cloud.customConnections
      .listOf(account)
      .filter((one) => (!kind || one.kind === kind) && one.name.toLowerCase().includes(wanted));
    const more = start + size < found.length;
    return new Page(
      {
        connections: found.slice(start, start + size).map(withoutOwner),
        ...(cloud.customConnections.keepsIntents() && PROTOCOL),
      },
      { has_more: more, total: found.length, ...(more && { next_cursor: String(start + size) }) },
    );
  }),
  route("POST", CUSTOM, plainRecord, ({ body, headers }, { cloud, account }) => {
    const key = headers["idempotency-key"];
    const isRegistered = key && headers["x-morvane-creation-intent"] === "registered-v1";
    if (!isRegistered && cloud.customConnections.keepsIntents()) {
      throw new Refusal("bad_request", "creation_intent_required");
    }
    return withoutOwner(cloud.customConnections.create(account, body, key === undefined ? undefined : String(key)));
  }),
  route("POST", `${CUSTOM}/openapi/import`, plainRecord, ({ body }) => imported(body)),
  route("GET", `${CUSTOM}/:id`, noBody, ({ params }, { cloud, account }) =>
    withoutOwner(cloud.customConnections.find(account, params.id)),
  ),
  route("PATCH", `${CUSTOM}/:id`, plainRecord, ({ params, body }, { cloud, account }) =>
    withoutOwner(cloud.customConnections.update(account, params.id, body)),
  ),
  route("DELETE", `${CUSTOM}/:id`, noBody, ({ params }, { cloud, account }) => {
    cloud.customConnections.remove(account, params.id);
    return {};
  }),
  route("POST", `${CUSTOM}/:id/refresh`, plainRecord, ({ params }, { cloud, account }) => {
    const known = cloud.customConnections.find(account, params.id);
    return { ...withoutOwner(known), tool_changes: { added: [], removed: [], changed: [] } };
  }),
  route("POST", `${CUSTOM}/:id/authorize`, plainRecord, ({ params, body }, { cloud, account }) => {
    const known = cloud.customConnections.find(account, params.id);
    if (known["auth_kind"] !== "oauth2_authorization_code") throw new Refusal("bad_request", "oauth_not_configured");
    const scheme = textOf(body["callback_scheme"]) || undefined;
    return opened(cloud.connectors.openOwn(account, known, scheme), cloud.url());
  }),
  route("POST", `${CUSTOM}/:id/openapi/reimport/preview`, plainRecord, ({ params, body }, { cloud, account }) =>
    previewOf(cloud.customConnections.find(account, params.id), body),
  ),
  route("POST", `${CUSTOM}/:id/openapi/reimport/apply`, plainRecord, async ({ params, body }, { cloud, account }) => {
    const known = cloud.customConnections.find(account, params.id);
    const preview = await previewOf(known, body);
    const chosen = Array.isArray(body["selected_endpoint_ids"]) ? body["selected_endpoint_ids"] : [];
    const endpoints = preview.draft.endpoints.filter(({ id }) => !chosen.length || chosen.includes(id));
    const connection = cloud.customConnections.update(account, params.id, { ...known, endpoints });
    return { connection: withoutOwner(connection), preview };
  }),
  route("POST", `${CUSTOM}/:id/openapi/reimport/rollback`, plainRecord, ({ params, body }, { cloud, account }) => {
    const known = cloud.customConnections.find(account, params.id);
    const connection = cloud.customConnections.update(account, params.id, { ...known, endpoints: body["endpoints"] });
    return { connection: withoutOwner(connection) };
  }),

  route("PUT", INTENTS, plainRecord, ({ params }, { cloud, account }) => ({
    status: cloud.customConnections.register(account, params.key).status,
  })),
  route("GET", INTENTS, noBody, ({ params }, { cloud, account }) =>
    cloud.customConnections.outcome(account, params.key),
  ),
  route("DELETE", INTENTS, noBody, ({ params }, { cloud, account }) => {
    cloud.customConnections.cancel(account, params.key);
    return cloud.customConnections.outcome(account, params.key);
  }),
  route("POST", `${INTENTS}/seal-legacy`, plainRecord, ({ params }, { cloud, account }) => {
    cloud.customConnections.seal(account, params.key);
    return cloud.customConnections.outcome(account, params.key);
  }),

  route("GET", `${BASE}/custom-connection-templates`, noBody, ({ query }) => ({
    templates: TEMPLATES.filter(({ kind }) => !query.get("kind") || kind === query.get("kind")).map(
      ({ draft: _draft, ...template }) => template,
    ),
  })),
  route(
    "POST",
    `${BASE}/custom-connection-templates/:id/resolve`,
    record({ version: either(filledText(64), whole), variables: plainRecord }),
    ({ params, body }) => {
      const template = TEMPLATES.find(({ id, version }) => id === params.id && version === body.version);
      if (!template) throw new Refusal("not_found", "TEMPLATE_NOT_FOUND");
      const connection_draft = draftOf(template, body.variables);
      return { template_id: template.id, template_version: template.version, connection_draft };
    },
  ),

  route("GET", `${BASE}/publications`, noBody, (_asked, { cloud, account }) => ({
    publications: cloud.customConnections.publicationsOf(account).map(withoutOwner),
  })),
  route("POST", `${CUSTOM}/:id/publications`, plainRecord, ({ params, body }, { cloud, account }) =>
    withoutOwner(cloud.customConnections.publish(account, params.id, body)),
  ),
  route("POST", `${PUBLICATION}/withdraw`, plainRecord, ({ params }, { cloud, account }) =>
    withoutOwner(
      cloud.customConnections.change(account, params.id, { review_status: "withdrawn" }, ["reviewing", "returned"]),
    ),
  ),
  route("POST", `${PUBLICATION}/upgrade`, plainRecord, ({ params, body }, { cloud, account }) =>
    withoutOwner(
      cloud.customConnections.change(account, params.id, { ...body, review_status: "reviewing" }, ["published"]),
    ),
  ),
  route("POST", `${PUBLICATION}/take-down`, plainRecord, ({ params }, { cloud, account }) =>
    withoutOwner(
      cloud.customConnections.change(account, params.id, { review_status: "taken_down_by_author" }, ["published"]),
    ),
  ),
]);
