import {
  anything,
  isRecord,
  list,
  listOrNull,
  oneOf,
  optional,
  or,
  plainRecord,
  record,
  text,
  type Reader,
} from "#shared/readers.ts";
import { storage, STORAGE_KEYS } from "../../../utils/storage/index.ts";
import { ApiError, request } from "../../account/index.ts";
import { removed } from "../../local-server/settled.ts";
import { oauthClient } from "../cloud-api.ts";
import { type ConnectorAuthorization, readAuthorization } from "../records.ts";
import type { CustomConnectionDraft } from "./form.ts";
import { CONNECTORS, CUSTOM } from "./listing.ts";
import { changeBodyOf, type CustomConnectionPayload, requestBodyOf } from "./payload.ts";
import {
  type ConnectorPublication,
  type CustomConnection,
  type CustomEndpoint,
  type CustomKind,
  customKind,
  readCustomConnection,
  readEndpoint,
  readPublication,
  templateVersion,
} from "./records.ts";

async function ask<T>(path: string, reader: Reader<T>, options: Parameters<typeof request>[1] = {}): Promise<T> {
  const read = reader((await request(path, options)).data);
  if (read === undefined) throw new Error("custom_connection_answer_invalid");
  return read;
}
const post = (body: object = {}) => ({ method: "POST", body });
const ofConnection = (id: string) => `${CUSTOM}/${encodeURIComponent(id)}`;

export const getCustomConnection = (id: string): Promise<CustomConnection> =>
  ask(ofConnection(id), readCustomConnection);

/**
 * An API connection. Under a key that was registered it is made once, however often it is asked for; clouds that know no
 * such keys get none.
 */
export const createInCloud = (payload: CustomConnectionPayload, key?: string): Promise<CustomConnection> =>
  ask(CUSTOM, readCustomConnection, {
    ...post(requestBodyOf(payload)),
    ...(key !== undefined && {
      headers: { "Idempotency-Key": key, "X-Morvane-Creation-Intent": "registered-v1" },
    }),
  });
export const updateInCloud = (id: string, payload: CustomConnectionPayload): Promise<CustomConnection> =>
  ask(ofConnection(id), readCustomConnection, { method: "PATCH", body: changeBodyOf(payload) });
export const refreshInCloud = (id: string): Promise<CustomConnection> =>
  ask(`${ofConnection(id)}/refresh`, readCustomConnection, post());
export const deleteInCloud = (id: string): Promise<void> =>
  removed({
    remove: () => request(ofConnection(id), { method: "DELETE" }),
    read: () => getCustomConnection(id),
    isMissing: (error) => error instanceof ApiError && error.status === 404,
  });

/** A sign-in page for connections that the cloud itself runs. */
export const authorizeCustomConnection = async (id: string, signal?: AbortSignal): Promise<ConnectorAuthorization> =>
  ask(`${ofConnection(id)}/authorize`, readAuthorization, { ...post(await oauthClient()), signal });

const intent = record({
  status: or(oneOf("registered", "creating", "succeeded", "failed", "cancelled", "sealed"), "creating"),
  connection: optional(readCustomConnection),
});
const ofIntent = (key: string) => `${CUSTOM}/creation-intents/${encodeURIComponent(key)}`;
/** From now on something may be made under this key. */
export const registerCustomConnectionCreationIntent = (key: string) =>
  ask(ofIntent(key), intent, { method: "PUT", body: {} });
export const getCustomConnectionCreationIntent = (key: string) => ask(ofIntent(key), intent);
/** Nothing can be made under it any more, unless something has been. */
export const cancelCustomConnectionCreationIntent = (key: string) => ask(ofIntent(key), intent, { method: "DELETE" });
export const sealLegacyCustomConnectionCreationIntent = (key: string) =>
  ask(`${ofIntent(key)}/seal-legacy`, intent, post());

const OBSERVED = STORAGE_KEYS.connectorCreationIntentProtocolObserved;
const FLAGS = [
  "creation_intent_supported",
  "creation_intent_registration_required",
  "creation_intent_legacy_seal_supported",
];

/** Whether the cloud can tell what became of a creation. One that once could must not be taken for one that can't. */
export async function customConnectionCreationIntentCapability(): Promise<"supported" | "legacy" | "unsupported"> {
  const { data } = await request(`${CUSTOM}?page_size=1`);
  const flags = FLAGS.map((name) => (isRecord(data) ? data[name] : undefined));
  if (flags.every((flag) => flag === true)) {
    storage.setString(OBSERVED, "1");
    return "supported";
  }
  const isOlder = flags.every((flag) => flag === undefined) && storage.getString(OBSERVED) !== "1";
  return isOlder ? "legacy" : "unsupported";
}

export function customConnectionCreationIdempotencyKey(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  return `connector-create-${[...bytes].map((byte) => byte.toString(16).padStart(2, "0")).join("")}`;
}

const variable = record({ key: text(128), label: optional(text(256)), default: optional(text(4096)) });
const template = record({
  id: text(128),
  version: templateVersion,
  kind: customKind,
  name: text(256),
  variables: or(list(variable, 16), []),
});
export type ConnectionTemplate = NonNullable<ReturnType<typeof template>>;

export const listCustomConnectionTemplates = async (kind: CustomKind): Promise<ConnectionTemplate[]> =>
  (
    await ask(
      `${CONNECTORS}/custom-connection-templates?kind=${kind}`,
      record({ templates: listOrNull(template, 256) }),
    )
  ).templates;

/** Drafts come from outside, too: only fields of a connection are taken, and none that holds a credential. */
export const readConnectionDraft: Reader<CustomConnectionDraft> = (value) => {
  const fields = plainRecord(value);
  const read = fields && readCustomConnection({ ...fields, id: "draft", name: fields["name"] || "-" });
  if (!fields || !read) return undefined;
  const { id: _id, status: _status, tool_defs: _tools, secret_configured: _secret, ...draft } = read;
  const toolName = text(256)(fields["tool_name"]);
  return { ...draft, name: text(256)(fields["name"]) ?? "", ...(toolName && { tool_name: toolName }) };
};

export async function resolveCustomConnectionTemplate(
  { id, version }: Pick<ConnectionTemplate, "id" | "version">,
  variables: Record<string, string>,
  deviceSn?: string,
): Promise<CustomConnectionDraft> {
  const path = `${CONNECTORS}/custom-connection-templates/${encodeURIComponent(id)}/resolve`;
  const answer = await ask(
    path,
    record({
      template_id: text(128),
      template_version: templateVersion,
      connection_draft: readConnectionDraft,
    }),
    post({ version, variables, ...(deviceSn && { execution_device_sn: deviceSn }) }),
  );
  if (answer.template_id !== id || String(answer.template_version) !== String(version)) {
    throw new Error("custom connection template version mismatch");
  }
  return answer.connection_draft;
}

const endpoints = list(readEndpoint, 2048);
const imported = record({ connection_draft: readConnectionDraft, endpoints: or(endpoints, []) });
/** What a description of an API says. */
export type OpenAPIImport = { connection_draft: CustomConnectionDraft; endpoints: CustomEndpoint[] };
export type OpenAPIRequest = {
  schema_url?: string | undefined;
  schema_content?: string | undefined;
  schema_filename?: string | undefined;
} & Record<string, unknown>;

export const importOpenAPI = (asked: OpenAPIRequest): Promise<OpenAPIImport> =>
  ask(`${CUSTOM}/openapi/import`, imported, post(asked));

/** Only how many there are is of interest, and some clouds name them with mere texts. */
const rows = or(list(anything, 2048), []);
const diff = record({ added: rows, removed: rows, changed: rows, unchanged: rows, conflicts: rows });
const noDiff = { added: [], removed: [], changed: [], unchanged: [], conflicts: [] };
const readPreview = record({
  draft: optional(imported),
  diff: or(diff, noDiff),
  rollback_preview: or(record({ endpoints: or(endpoints, []), tool_defs: rows }), { endpoints: [], tool_defs: [] }),
  conflict_count: optional((value) => (typeof value === "number" ? value : undefined)),
});
export type OpenAPIReimportPreview = Omit<NonNullable<ReturnType<typeof readPreview>>, "conflict_count"> & {
  conflict_count: number;
};
export const normalizeOpenAPIReimportResponse: Reader<OpenAPIReimportPreview> = (value) => {
  const read = readPreview(value);
  return read && { ...read, conflict_count: read.conflict_count ?? read.diff.conflicts.length };
};

export const previewOpenAPIReimport = (id: string, asked: OpenAPIRequest): Promise<OpenAPIReimportPreview> =>
  ask(`${ofConnection(id)}/openapi/reimport/preview`, normalizeOpenAPIReimportResponse, post(asked));

export const applyOpenAPIReimport = (id: string, asked: OpenAPIRequest) =>
  ask(
    `${ofConnection(id)}/openapi/reimport/apply`,
    record({ connection: readCustomConnection, preview: optional(normalizeOpenAPIReimportResponse) }),
    post(asked),
  );
export const rollbackOpenAPIReimport = async (id: string, known: readonly object[]): Promise<CustomConnection> =>
  (
    await ask(
      `${ofConnection(id)}/openapi/reimport/rollback`,
      record({ connection: readCustomConnection }),
      post({ endpoints: known }),
    )
  ).connection;

const ofPublication = (id: string) => `${CONNECTORS}/publications/${encodeURIComponent(id)}`;
export const submitConnectorPublication = (id: string, offer: object): Promise<ConnectorPublication> =>
  ask(`${ofConnection(id)}/publications`, readPublication, post(offer));
export const withdrawConnectorPublication = (id: string): Promise<ConnectorPublication> =>
  ask(`${ofPublication(id)}/withdraw`, readPublication, post());
export const submitConnectorPublicationUpgrade = (id: string, offer: object): Promise<ConnectorPublication> =>
  ask(`${ofPublication(id)}/upgrade`, readPublication, post(offer));
export const takeDownConnectorPublication = (id: string): Promise<ConnectorPublication> =>
  ask(`${ofPublication(id)}/take-down`, readPublication, post());
