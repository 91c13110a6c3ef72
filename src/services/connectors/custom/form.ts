import { isOneOf, isRecord } from "#shared/readers.ts";
import { plainTyped } from "#src/utils/plain-typed.ts";
import {
  type CustomConnection,
  type CustomConnectionAuthKind,
  type CustomEndpoint,
  type CustomKind,
  type Method,
  type RiskLevel,
  riskOfMethod,
} from "./records.ts";

/** A connection before it exists: from a template, a paste, a description of an API, or an agent's proposal. */
export type CustomConnectionDraft = { kind: CustomKind; tool_name?: string; description?: string } & Partial<
  Omit<CustomConnection, "id" | "kind" | "status" | "tool_defs" | "description" | "endpoints">
> & { endpoints?: readonly CustomEndpoint[] };

/** All texts as the user edits them. A secret only ever goes from here to the device or the cloud. */
export type CustomConnectionFormState = {
  kind: CustomKind;
  id?: string;
  sync_revision?: string;
  name: string;
  url: string;
  transport: string;
  bridge_config_json: string;
  base_url: string;
  endpoint_path: string;
  method: Method;
  request_headers_json: string;
  auth_kind: CustomConnectionAuthKind;
  auth_username: string;
  auth_header_name: string;
  auth_headers_json: string;
  oauth_authorize_url: string;
  oauth_token_url: string;
  oauth_client_id: string;
  oauth_scope: string;
  mtls_client_cert_pem: string;
  mtls_client_key_pem: string;
  mtls_ca_cert_pem: string;
  secret: string;
  credential_expires_at: string;
  request_schema_json: string;
  request_mapping_json: string;
  response_mapping_json: string;
  error_mapping_json: string;
  timeout_ms: string;
  retry_count: string;
  pagination_json: string;
  idempotency_json: string;
  rate_limit_json: string;
  endpoints_json: string;
  risk_level: RiskLevel;
  tool_name: string;
  description: string;
  test_arguments_json: string;
  secret_configured: boolean;
  template_id: string;
  template_version?: string | number;
  execution_location?: "cloud" | "device";
  execution_device_sn?: string;
};
export type FormField = keyof CustomConnectionFormState;
export type OnFieldChange = <Field extends FormField>(field: Field, value: CustomConnectionFormState[Field]) => void;

export const jsonText = (value: unknown): string => JSON.stringify(value, null, 2);
export const objectText = (value: object | undefined): string => jsonText(value ?? {});
export const normalizeFormRiskLevel = (value: unknown): RiskLevel =>
  isOneOf(["read", "write", "destructive"] as const, value) ? value : "read";

export const defaultCustomConnectionForm = (kind: CustomKind): CustomConnectionFormState => ({
  kind,
  name: "",
  url: "",
  transport: "streamable_http",
  bridge_config_json: "{}",
  base_url: "",
  endpoint_path: "/",
  method: "GET",
  request_headers_json: "{}",
  auth_kind: "none",
  auth_username: "",
  auth_header_name: "",
  auth_headers_json: "{}",
  oauth_authorize_url: "",
  oauth_token_url: "",
  oauth_client_id: "",
  oauth_scope: "",
  mtls_client_cert_pem: "",
  mtls_client_key_pem: "",
  mtls_ca_cert_pem: "",
  secret: "",
  credential_expires_at: "",
  request_schema_json: "{}",
  request_mapping_json: "{}",
  response_mapping_json: "{}",
  error_mapping_json: "{}",
  timeout_ms: "",
  retry_count: "",
  pagination_json: "{}",
  idempotency_json: "{}",
  rate_limit_json: "{}",
  endpoints_json: "[]",
  risk_level: "read",
  tool_name: "",
  description: "",
  test_arguments_json: "{}",
  secret_configured: false,
  template_id: "",
});

type Call = { method?: Method | undefined; risk_level?: RiskLevel | undefined };
const withRisk = <One extends Call>(one: One): One => {
  const levels: readonly unknown[] = ["read", "write", "destructive"] satisfies RiskLevel[];
  const least = riskOfMethod(one.method);
  return levels.indexOf(one.risk_level) < levels.indexOf(least) ? { ...one, risk_level: least } : one;
};

/** An agent may be asked about what it does later. It can't spare itself that by calling a deletion harmless. */
export const withRiskOfMethods = (draft: CustomConnectionDraft): CustomConnectionDraft =>
  draft.kind === "custom_api"
    ? { ...withRisk(draft), ...(draft.endpoints && { endpoints: draft.endpoints.map(withRisk) }) }
    : draft;

type Shared = Omit<CustomConnectionDraft, "kind" | "tool_name" | "description" | "timeout_ms" | "endpoints">;

/** What records and drafts have in common. */
const sharedFields = (from: Shared) => ({
  name: from.name ?? "",
  url: from.url ?? "",
  transport: from.transport || "streamable_http",
  bridge_config_json: objectText(from.bridge_config),
  base_url: from.base_url ?? "",
  request_headers_json: objectText(from.request_headers),
  auth_kind: from.auth_kind ?? "none",
  auth_username: from.auth_username ?? "",
  auth_header_name: from.auth_header_name ?? "",
  oauth_authorize_url: from.oauth_authorize_url ?? "",
  oauth_token_url: from.oauth_token_url ?? "",
  oauth_client_id: from.oauth_client_id ?? "",
  oauth_scope: from.oauth_scope ?? "",
  retry_count: from.retry_count === undefined ? "" : String(from.retry_count),
  template_id: from.template_id ?? "",
  ...(from.template_version !== undefined && { template_version: from.template_version }),
  ...(from.execution_location && { execution_location: from.execution_location }),
  ...(from.execution_device_sn && { execution_device_sn: from.execution_device_sn }),
});

/** Credentials of which only the names are known. */
const unfilled = (names: readonly string[]): string => jsonText(Object.fromEntries(names.map((name) => [name, ""])));

export function customConnectionToForm(connection: CustomConnection): CustomConnectionFormState {
  const { kind, id, sync_revision, auth_header_names: names = [], tool_defs } = connection;
  // Of several addresses the one on show has its own name.
  const onShow = connection.endpoints?.length
    ? connection.endpoints.find(
        ({ endpoint_path: path, method }) =>
          path === (connection.endpoint_path || "/") && method === (connection.method ?? "GET"),
      )
    : undefined;
  const tool = connection.endpoints?.length
    ? { name: onShow?.tool_name, description: onShow?.description }
    : tool_defs[0];
  return {
    ...defaultCustomConnectionForm(kind),
    ...sharedFields(connection),
    id,
    ...(sync_revision && { sync_revision }),
    endpoint_path: connection.endpoint_path || "/",
    method: connection.method ?? "GET",
    auth_headers_json: unfilled(names),
    credential_expires_at: connection.credential_expires_at ?? "",
    request_schema_json: objectText(connection.request_schema),
    request_mapping_json: objectText(connection.request_mapping),
    response_mapping_json: objectText(connection.response_mapping),
    error_mapping_json: objectText(connection.error_mapping),
    timeout_ms: connection.timeout_ms ? String(connection.timeout_ms) : "",
    pagination_json: objectText(connection.pagination),
    idempotency_json: objectText(connection.idempotency),
    rate_limit_json: objectText(connection.rate_limit),
    endpoints_json: jsonText(connection.endpoints ?? []),
    risk_level: normalizeFormRiskLevel(connection.risk_level),
    tool_name: tool?.name ?? "",
    description: tool?.description ?? "",
    secret_configured: connection.secret_configured,
  };
}

export function customConnectionDraftToForm(draft: CustomConnectionDraft): CustomConnectionFormState {
  const [first] = draft.endpoints ?? [];
  const objectOf = (name: "request_schema" | "request_mapping" | "response_mapping" | "error_mapping") =>
    objectText(draft[name] ?? first?.[name]);
  const settingOf = (name: "pagination" | "idempotency" | "rate_limit") => objectText(draft[name] ?? first?.[name]);
  return {
    ...defaultCustomConnectionForm(draft.kind),
    ...sharedFields(draft),
    ...(draft.auth_header_names && { auth_headers_json: unfilled(draft.auth_header_names) }),
    endpoint_path: draft.endpoint_path ?? first?.endpoint_path ?? "/",
    method: draft.method ?? first?.method ?? "GET",
    request_schema_json: objectOf("request_schema"),
    request_mapping_json: objectOf("request_mapping"),
    response_mapping_json: objectOf("response_mapping"),
    error_mapping_json: objectOf("error_mapping"),
    timeout_ms: draft.timeout_ms === undefined ? "" : String(draft.timeout_ms),
    pagination_json: settingOf("pagination"),
    idempotency_json: settingOf("idempotency"),
    rate_limit_json: settingOf("rate_limit"),
    endpoints_json: jsonText(draft.endpoints ?? []),
    risk_level: normalizeFormRiskLevel(draft.risk_level ?? first?.risk_level),
    tool_name: draft.tool_name ?? first?.tool_name ?? "",
    description: draft.description ?? first?.description ?? "",
  };
}

export const FORM_FAULTS = [
  "required",
  "notAnAddress",
  "notJson",
  "notAnObject",
  "notAList",
  "notAText",
  "notANumber",
  "noCommand",
] as const;
export type FormFaultCode = (typeof FORM_FAULTS)[number];

/** Something in a field of the form that can't be sent. It names the field, and never what stands in it. */
export class FormFault extends Error {
  readonly field: FormField;
  readonly code: FormFaultCode;
  constructor(field: FormField, code: FormFaultCode) {
    super(`${field}: ${code}`);
    this.field = field;
    this.code = code;
  }
}

function parseJson(raw: string, field: FormField): unknown {
  try {
    return JSON.parse(raw) as unknown;
  } catch {
    throw new FormFault(field, "notJson");
  }
}

export function parseOptionalInteger(raw: string, field: FormField): number | undefined {
  const text = plainTyped(raw);
  if (!text) return undefined;
  const value = Number(text);
  if (!Number.isSafeInteger(value) || String(value) !== text) throw new FormFault(field, "notANumber");
  return value;
}

export function parseObject(raw: string, field: FormField): Record<string, unknown> {
  const value = raw.trim() ? parseJson(raw, field) : {};
  if (!isRecord(value)) throw new FormFault(field, "notAnObject");
  return value;
}

export function parseRecordArray(raw: string, field: FormField): Record<string, unknown>[] {
  const value = raw.trim() ? parseJson(raw, field) : [];
  if (!Array.isArray(value) || !value.every(isRecord)) throw new FormFault(field, "notAList");
  return value;
}

export function parseStringMap(raw: string, field: FormField): Record<string, string> {
  const value = parseObject(raw, field);
  if (!Object.values(value).every((one) => typeof one === "string")) throw new FormFault(field, "notAText");
  return value as Record<string, string>;
}
