import { parse } from "yaml";
import { isRecord } from "#shared/readers.ts";
import { Refusal } from "../../envelopes.ts";

const METHODS = ["get", "post", "put", "patch", "delete"];
type Fields = Record<string, unknown>;
const textOf = (value: unknown) => (typeof value === "string" && value ? value : undefined);

/** Only parts of the same text are followed; what lies elsewhere is never fetched. */
function resolved(value: unknown, root: Fields, depth = 0): unknown {
  if (!isRecord(value) || depth > 8) return isRecord(value) ? {} : value;
  const reference = textOf(value["$ref"]);
  if (reference !== undefined) {
    if (!reference.startsWith("#/")) return {};
    const target = reference
      .slice(2)
      .split("/")
      .reduce<unknown>((at, part) => (isRecord(at) && Object.hasOwn(at, part) ? at[part] : undefined), root);
    return resolved(target, root, depth + 1);
  }
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, resolved(inner, root, depth + 1)]));
}

function inputOf(operation: Fields, root: Fields): Fields {
  const parameters = Array.isArray(operation["parameters"]) ? operation["parameters"] : [];
  const properties: Fields = {};
  const required: string[] = [];
  for (const one of parameters.map((parameter) => resolved(parameter, root))) {
    const name = isRecord(one) && textOf(one["name"]);
    if (!name || !isRecord(one)) continue;
    properties[name] = one["schema"] ?? { type: "string" };
    if (one["required"] === true) required.push(name);
  }
  const body = resolved(operation["requestBody"], root);
  const content = isRecord(body) && isRecord(body["content"]) ? body["content"]["application/json"] : undefined;
  if (isRecord(content)) properties["body"] = content["schema"] ?? {};
  return { type: "object", properties, ...(required.length > 0 && { required }) };
}

/** What a description of an API, in JSON or in YAML, says about its addresses. */
export function readOpenApi(text: string, asked: Fields): { connection_draft: Fields; endpoints: Fields[] } {
  let root: unknown;
  try {
    root = parse(text, { maxAliasCount: 100 });
  } catch {
    throw new Refusal("bad_request", "openapi_invalid");
  }
  if (!isRecord(root) || !isRecord(root["paths"]) || !(root["openapi"] ?? root["swagger"])) {
    throw new Refusal("bad_request", "openapi_invalid");
  }
  const document = root;
  const endpoints = Object.entries(root["paths"]).flatMap(([path, item]) =>
    METHODS.flatMap((method) => {
      const operation = isRecord(item) ? item[method] : undefined;
      if (!isRecord(operation)) return [];
      const id = textOf(operation["operationId"]) ?? `${method}_${path}`.replaceAll(/[^A-Za-z0-9]+/g, "_");
      return [
        {
          id,
          name: textOf(operation["summary"]) ?? id,
          tool_name: id,
          endpoint_path: path,
          method: method.toUpperCase(),
          request_schema: inputOf(operation, document),
          risk_level: method === "get" ? "read" : method === "delete" ? "destructive" : "write",
          description: textOf(operation["description"]) ?? textOf(operation["summary"]) ?? "",
        },
      ];
    }),
  );
  const info = isRecord(root["info"]) ? root["info"] : {};
  const servers = Array.isArray(root["servers"]) ? root["servers"] : [];
  const [server] = servers.map((one: unknown) => (isRecord(one) ? textOf(one["url"]) : undefined));
  return {
    connection_draft: {
      kind: "custom_api",
      name: textOf(asked["name"]) ?? textOf(info["title"]) ?? "API",
      base_url: textOf(asked["base_url"]) ?? server ?? "",
      auth_kind: textOf(asked["auth_kind"]) ?? "none",
      ...(textOf(asked["auth_header_name"]) && { auth_header_name: asked["auth_header_name"] }),
      description: textOf(info["description"]) ?? "",
    },
    endpoints,
  };
}

/** What would change if the connection took over the description. */
export function compare(known: readonly Fields[], next: readonly Fields[]) {
  const keyOf = ({ method, endpoint_path }: Fields) => `${String(method)} ${String(endpoint_path)}`;
  const before = new Map(known.map((one) => [keyOf(one), one]));
  const after = new Set(next.map(keyOf));
  const isSame = (one: Fields) => JSON.stringify(before.get(keyOf(one))) === JSON.stringify(one);
  const there = next.filter((one) => before.has(keyOf(one)));
  return {
    added: next.filter((one) => !before.has(keyOf(one))),
    removed: known.filter((one) => !after.has(keyOf(one))),
    changed: there.filter((one) => !isSame(one)),
    unchanged: there.filter(isSame),
    conflicts: [],
  };
}
