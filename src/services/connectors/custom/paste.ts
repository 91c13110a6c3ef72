import { parse } from "shell-quote";
import { parse as parseToml } from "smol-toml";
import { isOneOf, isRecord } from "#shared/readers.ts";
import { credentialLikeKey, templateVariableContainsCredential } from "../../../utils/connectors/credentials.ts";
import { plainScheme } from "../../../utils/plain-typed.ts";
import type { CustomConnectionDraft } from "./form.ts";
import { type CustomConnectionAuthKind, type CustomKind, METHODS, riskOfMethod } from "./records.ts";

const LONGEST = 65_536;
export type PasteFault = "unsupported" | "parse_failed" | "too_large" | "contains_credentials";
export class PasteError extends Error {
  readonly code: PasteFault;
  constructor(code: PasteFault) {
    super(code);
    this.code = code;
  }
}

export type Pasted = {
  candidates: CustomConnectionDraft[];
  format: "curl" | "mcp_config" | "address";
  /** Credentials stood in the text. They weren't taken over. */
  credentialRemoved: boolean;
};

export const isCurlCommand = (text: string): boolean => /^curl(\.exe)?(\s|$)/i.test(text.trim());

type SignIn = { auth_kind: CustomConnectionAuthKind; auth_header_name?: string; auth_header_names?: string[] };

/** Headers without credentials, and the kind of sign-in that they stood for. */
function signInOf(headers: Record<string, string>): { kept: Record<string, string>; sign: SignIn | undefined } {
  const isSecret = ([name, value]: [string, string]) =>
    name.toLowerCase() === "authorization" || credentialLikeKey(name) || templateVariableContainsCredential(value);
  const all = Object.entries(headers);
  const kept = Object.fromEntries(all.filter((one) => !isSecret(one)));
  const secret = all.filter(isSecret);
  const [first, ...others] = secret;
  if (!first) return { kept, sign: undefined };
  const [name, value] = first;
  const [, scheme] = (!others.length && /^(bearer|basic)\s/i.exec(value)) || [];
  if (scheme && name.toLowerCase() === "authorization")
    return { kept, sign: { auth_kind: scheme.toLowerCase() === "basic" ? "basic" : "bearer" } };
  const names = others.length > 0 && { auth_header_names: secret.map(([one]) => one) };
  return { kept, sign: { auth_kind: "header", auth_header_name: name, ...names } };
}

/** As people write it. What runs beside them has no encryption. */
function withScheme(address: string): string {
  const text = plainScheme(address);
  if (text.includes("://")) return text;
  return `${/^(?:localhost|127\.|\[::1\])/i.test(text) ? "http" : "https"}://${text}`;
}

/** An address without what signs in. */
function cleanAddress(raw: string): { url: URL; hadSecret: boolean } {
  const url = URL.parse(raw);
  if (!url || !["http:", "https:"].includes(url.protocol)) throw new PasteError("parse_failed");
  let hadSecret = url.username !== "" || url.password !== "";
  url.username = "";
  url.password = "";
  for (const [name, value] of Array.from(url.searchParams)) {
    if (!credentialLikeKey(name) && !templateVariableContainsCredential(value)) continue;
    url.searchParams.delete(name);
    hadSecret = true;
  }
  url.hash = "";
  return { url, hadSecret };
}

const WITHOUT_VALUE =
  /^-(?:[sSkLivgfN#GI]+|-(?:silent|location|insecure|compressed|verbose|include|globoff|fail|get|head|http\S*))$/;
/** Short options may stand together, and the last one's value right behind it: -sXPOST. */
const TOGETHER = /^-([sSkLivgfN#GI]*)(?:([A-Za-z])(.*))?$/s;
/** A place for a value, such as {id}, stays one: an address would hide it. */
const pathIn = ({ pathname, search }: URL) => (pathname + search).replaceAll(/%7B([\w.-]+)%7D/gi, "{$1}");

/** Browsers copy a command for Windows with the signs by which its own command line takes the next one as it stands. */
const withoutCarets = (text: string) =>
  /\^(\r?\n|")/.test(text) ? text.replaceAll(/\^\r?\n/g, " ").replaceAll(/\^(.)/g, "$1") : text;

/** The words of a command. Variables stay as they stand; nothing is run, and nothing of this computer is put in. */
function wordsOf(text: string): string[] {
  return parse(text.replaceAll(/\\\r?\n/g, " "), (name) => `$${name}`).map((word) => {
    if (typeof word === "string") return word;
    // "?" and "*" stand in addresses, too.
    if ("pattern" in word) return word.pattern;
    throw new PasteError("parse_failed");
  });
}

const nameOf = ({ hostname }: URL) => hostname.replace(/^(www|api)\./, "");

function fromCurl(text: string): Pasted {
  const words = wordsOf(withoutCarets(text));
  const headers: Record<string, string> = {};
  let [method, address, user] = ["", "", ""];
  const data: string[] = [];
  let isInAddress = false;
  for (let at = 1; at < words.length; at++) {
    const word = words[at] ?? "";
    const [, long, behind] = /^(--[\w-]+)=(.*)$/s.exec(word) ?? [];
    const [, switches = "", short = "", rest = ""] = TOGETHER.exec(word) ?? [];
    const option = long ?? (short ? `-${short}` : word);
    const value = () => behind ?? (rest || words[++at]) ?? "";
    if (option === "--get" || switches.includes("G")) isInAddress = true;
    if (option === "-X" || option === "--request") method = value().toUpperCase();
    else if (option === "-H" || option === "--header") {
      const [, name = "", content = ""] = /^([^:]+):\s*(.*)$/s.exec(value()) ?? [];
      if (name) headers[name.trim()] = content;
    } else if (option === "-u" || option === "--user") user = value();
    else if (/^(-d|--data(-raw|-binary|-urlencode|-ascii)?|--json)$/.test(option)) data.push(value());
    else if (option === "--url") address = value();
    else if (!option.startsWith("-")) address ||= word;
    else if (!WITHOUT_VALUE.test(option)) value();
  }
  const isSent = data.length > 0 && !isInAddress;
  if (data.length && isInAddress) address += (address.includes("?") ? "&" : "?") + data.join("&");
  const { url, hadSecret } = cleanAddress(address.includes("://") ? address : `https://${address}`);
  const { kept, sign } = signInOf(headers);
  const wanted = method || (isSent ? "POST" : "GET");
  const query = [...url.searchParams.keys()];
  const draft: CustomConnectionDraft = {
    kind: "custom_api",
    name: nameOf(url),
    base_url: url.origin,
    endpoint_path: pathIn(url),
    method: isOneOf(METHODS, wanted) ? wanted : "GET",
    request_headers: kept,
    ...(user ? { auth_kind: "basic", auth_username: user.split(":")[0] ?? "" } : (sign ?? { auth_kind: "none" })),
    risk_level: riskOfMethod(wanted),
    ...(query.length > 0 && {
      request_schema: {
        type: "object",
        properties: Object.fromEntries(query.map((name) => [name, { type: "string" }])),
      },
    }),
  };
  return { candidates: [draft], format: "curl", credentialRemoved: hadSecret || !!sign || user.includes(":") };
}

const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((one): one is string => typeof one === "string") : [];
const textMap = (value: unknown): Record<string, string> =>
  isRecord(value) ? Object.fromEntries(Object.entries(value).map(([name, one]) => [name, String(one)])) : {};

function fromServer(
  name: string,
  server: Record<string, unknown>,
): { draft: CustomConnectionDraft; hadSecret: boolean } {
  const { url, command, args, env, headers, type, transport } = server;
  if (typeof command === "string" && command.trim()) {
    const env_keys = [...new Set([...Object.keys(textMap(env)), ...texts(server["env_vars"])])];
    const bridge_config = { command, args: texts(args), env_keys };
    const draft = { kind: "custom_mcp", name, url: "stdio://program", transport: "stdio", bridge_config } as const;
    return { draft, hadSecret: Object.values(textMap(env)).some((value) => value !== "") };
  }
  if (typeof url !== "string") throw new PasteError("parse_failed");
  const { url: address, hadSecret } = cleanAddress(withScheme(url));
  const isByToken = typeof server["bearer_token_env_var"] === "string";
  const { kept, sign = isByToken ? ({ auth_kind: "bearer" } as const) : undefined } = signInOf(
    textMap(headers ?? server["http_headers"]),
  );
  const draft: CustomConnectionDraft = {
    kind: "custom_mcp",
    name,
    url: address.href,
    transport: [type, transport].includes("sse") ? "sse" : "streamable_http",
    request_headers: kept,
    ...(sign ?? { auth_kind: "none" }),
  };
  return { draft, hadSecret: hadSecret || sign !== undefined };
}

function readText(read: () => unknown): Record<string, unknown> {
  let value: unknown;
  try {
    value = read();
  } catch {
    throw new PasteError("parse_failed");
  }
  if (!isRecord(value)) throw new PasteError("parse_failed");
  return value;
}

/** JSON as people keep it in their settings: with comments, and a comma after the last entry. */
const plainJson = (text: string): string =>
  text
    .replaceAll(/("(?:[^"\\]|\\.)*(?:"|$))|\/\/[^\n]*|\/\*[\s\S]*?(?:\*\/|$)/g, "$1")
    .replaceAll(/("(?:[^"\\]|\\.)*(?:"|$))|,(?=\s*(?:[}\]]|$))/g, "$1")
    .trim();

/** With which coding agents get a server: `claude mcp add notes -e KEY=… -- npx notes`, `codex mcp add …`. */
const ADDING = /^(?:[$>]\s+)?(?:claude|codex|gemini)\s+mcp\s+add(-json)?\s+/i;
const isAddress = (word = "") => /^https?:\/\//i.test(word);
function fromAddingCommand(text: string, isJson: boolean): Pasted {
  const words = wordsOf(text);
  const env: Record<string, string> = {};
  const headers: Record<string, string> = {};
  let [type, address, isWhole] = ["", "", false];
  const rest: string[] = [];
  for (let at = 0; at < words.length; at++) {
    const word = words[at] ?? "";
    const [, long, inline] = /^(--[\w-]+)=(.*)$/s.exec(word) ?? [];
    const option = long ?? word;
    const value = () => inline ?? words[++at] ?? "";
    // What follows a program is the program's own.
    if (isWhole || (rest.length > 1 && !isAddress(rest[1]))) rest.push(word);
    else if (word === "--") isWhole = true;
    else if (option === "-H" || option === "--header") {
      const [, name = "", content = ""] = /^([^:]+):\s*(.*)$/s.exec(value()) ?? [];
      if (name) headers[name.trim()] = content;
    } else if (option === "-t" || option === "--transport") type = value();
    else if (option === "--url") address = value();
    else if (option === "-e" || option === "--env" || /^[A-Za-z_]\w*=/.test(word)) {
      const [, name = "", content = ""] = /^([^=]+)=(.*)$/s.exec(option.startsWith("-") ? value() : word) ?? [];
      if (name) env[name] = content;
    } else if (option.startsWith("-")) value();
    else rest.push(word);
  }
  const [name = "MCP", target = address, ...args] = rest;
  if (isJson) return fromServers([[name, readText(() => JSON.parse(target))]]);
  if (!target) throw new PasteError("parse_failed");
  return fromServers([[name, isAddress(target) ? { url: target, type, headers } : { command: target, args, env }]]);
}

/** Settings of MCP servers as other programs keep them: one, or several under their names. */
function fromMcpConfig(value: Record<string, unknown>): Pasted {
  const isOne = typeof value["command"] === "string" || typeof value["url"] === "string";
  const named = value["mcpServers"] ?? value["mcp_servers"] ?? value["servers"] ?? (isOne ? undefined : value);
  const ownName = typeof value["name"] === "string" ? value["name"] : "MCP";
  return fromServers(isRecord(named) ? Object.entries(named) : [[ownName, value]]);
}

function fromServers(servers: readonly (readonly [name: string, server: unknown])[]): Pasted {
  // One that nobody has finished takes none of the others along.
  const read = servers.slice(0, 32).flatMap(([name, server]) => {
    try {
      return isRecord(server) ? fromServer(name, server) : [];
    } catch (error) {
      if (error instanceof PasteError) return [];
      throw error;
    }
  });
  if (!read.length) throw new PasteError("parse_failed");
  return {
    candidates: read.map(({ draft }) => draft),
    format: "mcp_config",
    credentialRemoved: read.some(({ hadSecret }) => hadSecret),
  };
}

/** Reads what the user has copied somewhere. Nothing of it is run, and no credential comes along. */
export function parsePasted(raw: string, kind: CustomKind): Pasted {
  const text = raw.trim();
  if (text.length > LONGEST) throw new PasteError("too_large");
  if (kind === "custom_api" && isCurlCommand(text)) return fromCurl(text);
  if (kind === "custom_mcp") {
    const adding = ADDING.exec(text);
    if (adding) return fromAddingCommand(text.slice(adding[0].length), adding[1] !== undefined);
    const json = /^["{/]/.test(text) ? plainJson(text) : "";
    if (json.startsWith("{")) return fromMcpConfig(readText(() => JSON.parse(json)));
    // Mostly it is copied from the middle of a file.
    if (json.startsWith('"')) return fromMcpConfig(readText(() => JSON.parse(`{${json}}`)));
    if (/^[^\S\n\r]*\[mcp_servers\b/m.test(text)) return fromMcpConfig(readText(() => parseToml(text)));
  }
  const isPlace = /^(?:https?:\/\/\S+|(?:localhost|[\w-]+(?:\.[\w-]+)+)(?::\d+)?(?:[/?]\S*)?)$/i;
  if (!isPlace.test(plainScheme(text))) throw new PasteError("unsupported");
  const { url, hadSecret } = cleanAddress(withScheme(text));
  const draft: CustomConnectionDraft =
    kind === "custom_mcp"
      ? { kind, name: nameOf(url), url: url.href }
      : { kind, name: nameOf(url), base_url: url.origin, endpoint_path: pathIn(url) };
  return { candidates: [draft], format: "address", credentialRemoved: hadSecret };
}

export function requireFittingSchema(size: number): void {
  if (size > 4_000_000) throw new PasteError("too_large");
}

/** Descriptions of APIs are public texts; one with a real key in it isn't sent anywhere. */
export function requireNoCredentials(schema: string): void {
  requireFittingSchema(schema.length);
  if (templateVariableContainsCredential(schema)) throw new PasteError("contains_credentials");
}

/** A pasted description of an API, or its address. The address of an API itself is neither. */
export function schemaIn(text: string): { schema_content: string } | { schema_url: string } | undefined {
  const address = /^\s*(https?:\/\/\S+)\s*$/i.exec(text)?.[1];
  if (!address) return { schema_content: text };
  return /\.(json|ya?ml)$|openapi|swagger|api-docs/i.test(URL.parse(address)?.pathname ?? "")
    ? { schema_url: address }
    : undefined;
}
