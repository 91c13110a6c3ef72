import { isRecord, plainRecord, readJson } from "#shared/readers.ts";
import { plainScheme } from "#src/utils/plain-typed.ts";
import {
  type CustomConnectionFormState,
  customConnectionToForm,
  FormFault,
  type FormField,
  parseObject,
  parseOptionalInteger,
  parseRecordArray,
  parseStringMap,
} from "./form.ts";
import type { CustomConnection } from "./records.ts";

/** What creating, changing and testing send. */
export type CustomConnectionPayload = Record<string, unknown> & {
  kind: CustomConnection["kind"];
  name: string;
  auth_kind: string;
  url?: string | undefined;
  base_url?: string | undefined;
  execution_location?: "cloud" | "device";
  execution_device_sn?: string;
};

/** What the user has agreed to reach without encryption. Another target is asked about anew. */
const confirmedTargets = new WeakMap<object, string>();
export const targetOf = ({ kind, url = "", base_url = "" }: CustomConnectionPayload): string =>
  (kind === "custom_mcp" ? url : base_url).trim();

export const isPlainHttp = (address: string): boolean => address.trim().toLowerCase().startsWith("http:");

export const hasCurrentInsecureTransportConfirmation = (payload: CustomConnectionPayload): boolean =>
  confirmedTargets.get(payload) === targetOf(payload);
export const customConnectionRequiresInsecureConfirmation = (payload: CustomConnectionPayload): boolean =>
  isPlainHttp(targetOf(payload)) && !hasCurrentInsecureTransportConfirmation(payload);

export function markCustomConnectionInsecureTransportConfirmed(
  payload: CustomConnectionPayload,
): CustomConnectionPayload {
  const confirmed = { ...payload };
  confirmedTargets.set(confirmed, targetOf(payload));
  return confirmed;
}

/** The same connection with changes. What was agreed to stays so while its target does. */
export function withChanges(payload: CustomConnectionPayload, changes: object): CustomConnectionPayload {
  const changed = { ...payload, ...changes };
  const confirmed = confirmedTargets.get(payload);
  if (confirmed !== undefined) confirmedTargets.set(changed, confirmed);
  return changed;
}

/** The form in which a payload leaves. */
export const requestBodyOf = (payload: CustomConnectionPayload): Record<string, unknown> => ({
  ...payload,
  ...(isPlainHttp(targetOf(payload)) &&
    hasCurrentInsecureTransportConfirmation(payload) && { insecure_transport_confirmed: true }),
});

const EMPTIED = {
  auth_username: "",
  auth_header_name: "",
  oauth_authorize_url: "",
  oauth_token_url: "",
  oauth_client_id: "",
  oauth_scope: "",
  timeout_ms: 0,
  retry_count: 0,
};
const EMPTIED_API = { ...EMPTIED, endpoints: [], tool_name: "", description: "" };
/** A change keeps whatever it doesn't name. So what the user has emptied is named, too. */
export const changeBodyOf = (payload: CustomConnectionPayload): Record<string, unknown> => ({
  ...(payload.kind === "custom_api" ? EMPTIED_API : EMPTIED),
  ...requestBodyOf(payload),
});

type Bridged = Pick<CustomConnectionFormState, "kind" | "transport" | "bridge_config_json">;
const hasBridge = ({ kind, transport }: Bridged): boolean =>
  kind === "custom_mcp" && (transport === "stdio" || transport === "local_desktop");

/** Whether the device might start a program for it. What runs on a desktop already has an address, and no command. */
export function startsProgram(form: Bridged): boolean {
  if (!hasBridge(form)) return false;
  const given = Object.keys(readJson(form.bridge_config_json, plainRecord) ?? {});
  return form.transport === "stdio" || given.some((name) => name !== "allowed_hosts");
}

/** A path never leads to another host: "@evil.example" behind an address would. */
export const pathOf = (path: string): string => `/${path.trim().replace(/^[/\\]+/, "")}`;

function checkedAddress(raw: string, field: FormField): string {
  const text = plainScheme(raw);
  if (!text) throw new FormFault(field, "required");
  const url = URL.parse(text);
  const isGood = url && (url.protocol === "https:" || url.protocol === "http:") && !url.username && !url.password;
  if (!isGood || text.includes("\\")) throw new FormFault(field, "notAnAddress");
  return text;
}

function checkedBridge(form: CustomConnectionFormState): Record<string, unknown> {
  const config = parseObject(form.bridge_config_json, "bridge_config_json");
  if (!hasBridge(form)) return {};
  const { command, args = [], env_keys = [] } = config;
  const lists = [[command ?? ""], args, env_keys];
  const areTexts = lists.every((all) => Array.isArray(all) && all.every((one) => typeof one === "string"));
  if (!areTexts) throw new FormFault("bridge_config_json", "notAText");
  if (form.transport === "stdio" && (typeof command !== "string" || !command.trim())) {
    throw new FormFault("bridge_config_json", "noCommand");
  }
  return config;
}

/** What a device would start, in parts that can be shown. Nothing that is sent is missing. */
export function programOf(form: CustomConnectionFormState) {
  const { command, args = [], env_keys: variables = [], ...others } = checkedBridge(form);
  return {
    command: typeof command === "string" ? command : form.transport,
    args: args as string[],
    variables: variables as string[],
    others: Object.entries(others).map(([name, value]) => `${name}: ${JSON.stringify(value)}`),
  };
}

type Options = { includeTestArguments?: boolean };

const filled = (values: Record<string, string>): Record<string, string> =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => value.trim() !== ""));

/** The names of the variables that a program gets. */
export function variablesOf({ kind, transport, bridge_config_json: text }: CustomConnectionFormState): string[] {
  if (kind !== "custom_mcp" || transport !== "stdio") return [];
  try {
    const config: unknown = JSON.parse(text);
    const names: unknown = isRecord(config) ? config["env_keys"] : undefined;
    return Array.isArray(names) ? [...new Set(names.filter((name) => typeof name === "string" && name.trim()))] : [];
  } catch {
    return [];
  }
}

/**
 * Variables travel as the credentials that they mostly are: stored, and never given back. One without a value here is the
 * device's own.
 */
function variableValuesOf(form: CustomConnectionFormState): Record<string, unknown> {
  const names = variablesOf(form);
  const given = filled(parseStringMap(form.auth_headers_json, "auth_headers_json"));
  const auth_headers = Object.fromEntries(names.flatMap((name) => (given[name] ? [[name, given[name]]] : [])));
  if (Object.keys(auth_headers).length) return { auth_kind: "header", auth_headers };
  return { auth_kind: names.length && form.secret_configured ? "header" : "none" };
}

/** The headers that carry credentials, but for a program, which has variables. */
export function namesOfHeaders(form: CustomConnectionFormState): string[] {
  if (form.auth_kind !== "header" || startsProgram(form)) return [];
  const further = Object.keys(parseStringMap(form.auth_headers_json, "auth_headers_json"));
  return [...new Set([form.auth_header_name.trim(), ...further.map((name) => name.trim())])].filter(Boolean);
}

function credentialsOf(form: CustomConnectionFormState): Record<string, unknown> {
  const { auth_kind: kind, secret } = form;
  if (form.kind === "custom_mcp" && form.transport === "stdio") return variableValuesOf(form);
  if (kind === "none") return {};
  if (kind === "mtls") {
    const { mtls_client_cert_pem, mtls_client_key_pem, mtls_ca_cert_pem } = form;
    return filled({ mtls_client_cert_pem, mtls_client_key_pem, mtls_ca_cert_pem });
  }
  if (kind !== "header") {
    return {
      ...(secret.trim() && { secret }),
      ...(kind === "basic" && { auth_username: form.auth_username.trim() }),
    };
  }
  const { "": _unnamed, ...given } = filled(parseStringMap(form.auth_headers_json, "auth_headers_json"));
  const name = form.auth_header_name.trim();
  if (!namesOfHeaders(form).length) {
    throw new FormFault("auth_header_name", "required");
  }
  const headers = name && secret.trim() ? { ...given, [name]: secret } : given;
  return {
    ...(name && { auth_header_name: name }),
    ...(Object.keys(headers).length > 0 && { auth_headers: headers }),
  };
}

/** What the form says, in the form that is sent. Fails at the first field that can't be. */
export function buildCustomConnectionRequest(
  form: CustomConnectionFormState,
  { includeTestArguments = false }: Options = {},
): CustomConnectionPayload {
  if (!form.name.trim()) throw new FormFault("name", "required");
  const isMcp = form.kind === "custom_mcp";
  const timeout_ms = parseOptionalInteger(form.timeout_ms, "timeout_ms");
  const retry_count = parseOptionalInteger(form.retry_count, "retry_count");
  const oauth = form.auth_kind.startsWith("oauth2");
  return {
    kind: form.kind,
    name: form.name.trim(),
    ...(isMcp ? mcpFields(form) : apiFields(form)),
    request_headers: parseStringMap(form.request_headers_json, "request_headers_json"),
    auth_kind: form.auth_kind,
    ...credentialsOf(form),
    ...(oauth && {
      oauth_authorize_url: form.oauth_authorize_url.trim(),
      oauth_token_url: form.oauth_token_url.trim(),
      oauth_client_id: form.oauth_client_id.trim(),
      oauth_scope: form.oauth_scope.trim(),
    }),
    ...(form.credential_expires_at && { credential_expires_at: form.credential_expires_at }),
    ...(timeout_ms !== undefined && { timeout_ms }),
    ...(retry_count !== undefined && { retry_count }),
    risk_level: form.risk_level,
    ...(form.template_id && { template_id: form.template_id, template_version: form.template_version }),
    ...(form.execution_location && { execution_location: form.execution_location }),
    ...(form.execution_device_sn && { execution_device_sn: form.execution_device_sn }),
    ...(includeTestArguments && { test_arguments: parseObject(form.test_arguments_json, "test_arguments_json") }),
  };
}

function mcpFields(form: CustomConnectionFormState): object {
  const isProgram = startsProgram(form);
  return {
    // A program has no address of its own.
    url: isProgram ? form.url.trim() || "stdio://program" : checkedAddress(form.url, "url"),
    transport: form.transport,
    bridge_config: checkedBridge(form),
  };
}

function apiFields(form: CustomConnectionFormState): object {
  const endpoints = parseRecordArray(form.endpoints_json, "endpoints_json").map((one) => ({
    ...one,
    endpoint_path: pathOf(typeof one["endpoint_path"] === "string" ? one["endpoint_path"] : "/"),
  }));
  return {
    base_url: checkedAddress(form.base_url, "base_url"),
    endpoint_path: pathOf(form.endpoint_path),
    method: form.method,
    request_schema: parseObject(form.request_schema_json, "request_schema_json"),
    request_mapping: parseObject(form.request_mapping_json, "request_mapping_json"),
    response_mapping: parseObject(form.response_mapping_json, "response_mapping_json"),
    error_mapping: parseObject(form.error_mapping_json, "error_mapping_json"),
    pagination: parseObject(form.pagination_json, "pagination_json"),
    idempotency: parseObject(form.idempotency_json, "idempotency_json"),
    rate_limit: parseObject(form.rate_limit_json, "rate_limit_json"),
    ...(endpoints.length > 0 && { endpoints }),
    ...(form.tool_name.trim() && { tool_name: form.tool_name.trim() }),
    ...(form.description.trim() && { description: form.description.trim() }),
  };
}

/** One text for all spellings of the same value. */
export function canonicalConnectorJSON(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map((one) => canonicalConnectorJSON(one ?? null)).join(",")}]`;
  if (!isRecord(value)) return JSON.stringify(value) ?? "null";
  const members = Object.keys(value)
    .filter((key) => value[key] !== undefined)
    .toSorted()
    .map((key) => `${JSON.stringify(key)}:${canonicalConnectorJSON(value[key])}`);
  return `{${members.join(",")}}`;
}

/** Whether this is what is stored, as far as that was told. */
export function isStoredAs(stored: CustomConnection, wanted: CustomConnectionPayload): boolean {
  const { bridge_config: program } = stored;
  const target = stored.kind === "custom_mcp" ? stored.url : stored.base_url;
  return (
    stored.name === wanted.name &&
    (target === undefined || target.trim() === targetOf(wanted)) &&
    (program === undefined || canonicalConnectorJSON(program) === canonicalConnectorJSON(wanted["bridge_config"] ?? {}))
  );
}

/** Whether saving would take the place of a stored credential. */
export function requiresSecretRotationConfirmation(form: CustomConnectionFormState): boolean {
  const { id, secret_configured, auth_kind, secret, auth_headers_json } = form;
  if (!id || !secret_configured || auth_kind === "none") return false;
  if (auth_kind === "mtls") {
    return [form.mtls_client_cert_pem, form.mtls_client_key_pem, form.mtls_ca_cert_pem].some((pem) => pem.trim());
  }
  if (secret.trim()) return true;
  if (auth_kind !== "header") return false;
  try {
    const headers: unknown = JSON.parse(auth_headers_json);
    return isRecord(headers) && Object.values(headers).some((value) => typeof value !== "string" || value.trim());
  } catch {
    return !["", "{}"].includes(auth_headers_json.trim());
  }
}

const SAME_REQUEST = [
  "endpoint_path",
  "method",
  "request_headers",
  "request_schema",
  "request_mapping",
  "response_mapping",
  "error_mapping",
  "retry_count",
  "pagination",
  "idempotency",
  "rate_limit",
];
/** What an address is called, and said to do, changes nothing of its request. */
const withoutWords = ({
  id: _id,
  name: _name,
  tool_name: _tool,
  description: _text,
  risk_level: _risk,
  ...request
}: Record<string, unknown>) => request;

/** Whether the credential that the device holds may go where the form now leads. */
export function canReuseSavedDeviceCredentials(
  form: CustomConnectionFormState,
  saved: CustomConnection | undefined,
): boolean {
  if (!saved || saved.id !== form.id || !form.secret_configured || saved.execution_location !== "device") return false;
  if (requiresSecretRotationConfirmation(form) || form.auth_kind !== saved.auth_kind) return false;
  const same = (one: string, other = "") => one.trim() === other.trim();
  if (form.kind === "custom_mcp") {
    try {
      const bridge = JSON.stringify(JSON.parse(form.bridge_config_json.trim() || "{}"));
      return (
        same(form.url, saved.url) &&
        form.transport === (saved.transport ?? "streamable_http") &&
        bridge === JSON.stringify(saved.bridge_config ?? {})
      );
    } catch {
      return false;
    }
  }
  const fields = [
    "base_url",
    "auth_header_name",
    "oauth_authorize_url",
    "oauth_token_url",
    "oauth_client_id",
    "oauth_scope",
  ] as const;
  if (!fields.every((field) => same(form[field], saved[field]))) return false;
  try {
    if (form.auth_kind === "header") {
      const names = Object.keys(parseStringMap(form.auth_headers_json, "auth_headers_json"));
      const filledNames = names.filter((name) => name.trim()).toSorted((a, b) => a.localeCompare(b));
      const known = (saved.auth_header_names ?? []).toSorted((a, b) => a.localeCompare(b));
      if (filledNames.join("\n") !== known.join("\n")) return false;
    }
    const [now, before] = [form, customConnectionToForm(saved)].map((one) => buildCustomConnectionRequest(one));
    const partOf = (payload: CustomConnectionPayload | undefined) => {
      const endpoints = (payload?.["endpoints"] ?? []) as Record<string, unknown>[];
      return canonicalConnectorJSON([
        ...SAME_REQUEST.map((name) => payload?.[name] ?? null),
        endpoints.map(withoutWords),
      ]);
    };
    return partOf(now) === partOf(before);
  } catch {
    return false;
  }
}
