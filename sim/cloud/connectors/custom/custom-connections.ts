import { randomUUID } from "node:crypto";
import { BoundedMap } from "#shared/bounded-map.ts";
import { Refusal } from "../../envelopes.ts";
import type { Account, CloudState } from "../../state.ts";

export type CustomRecord = Record<string, unknown> & {
  id: string;
  owner: string;
  kind: "custom_api" | "custom_mcp";
  name: string;
  status: string;
};
export type Publication = Record<string, unknown> & {
  id: string;
  owner: string;
  source_connection_id: string;
  review_status: string;
};
type Intent = { status: "registered" | "creating" | "succeeded" | "failed" | "cancelled" | "sealed"; made?: string };
type Endpoint = {
  tool_name?: string;
  endpoint_path?: string;
  method?: string;
  risk_level?: string;
  description?: string;
};

/** What a client must never get back. */
const SECRET = ["secret", "auth_headers", "mtls_client_cert_pem", "mtls_client_key_pem", "mtls_ca_cert_pem"];

const toolNameOf = ({ tool_name, method = "GET", endpoint_path = "/" }: Endpoint) =>
  tool_name ||
  `${method}_${endpoint_path}`
    .toLowerCase()
    .replaceAll(/[^a-z0-9]+/g, "_")
    .replaceAll(/^_|_$/g, "");

/** Each address of an API is a tool. */
function toolsOf(record: Record<string, unknown>): object[] {
  const endpoints = (Array.isArray(record["endpoints"]) ? record["endpoints"] : []) as Endpoint[];
  const all = endpoints.length ? endpoints : [record as Endpoint];
  return all.map((one) => ({
    name: toolNameOf(one),
    description: one.description ?? "",
    risk_level: one.risk_level ?? "read",
    source: "api",
  }));
}

/** Connections that users set up themselves, and what they offer to others. */
export class CustomConnections {
  readonly #state: CloudState;
  readonly #now: () => number;
  readonly #intents = new BoundedMap<string, Intent>(1000);

  /** An older cloud knows no keys under which something is made once. */
  readonly keepsIntents: () => boolean;

  constructor(state: CloudState, now: () => number, keepsIntents = () => true) {
    this.#state = state;
    this.#now = now;
    this.keepsIntents = keepsIntents;
  }

  #all(): CustomRecord[] {
    return this.#state.customConnections as CustomRecord[];
  }

  listOf(owner: Account): CustomRecord[] {
    return this.#all().filter((one) => one.owner === owner.id);
  }

  find(owner: Account, id: string): CustomRecord {
    const found = this.listOf(owner).find((one) => one.id === id);
    if (!found) throw new Refusal("not_found", "CUSTOM_CONNECTION_NOT_FOUND");
    return found;
  }

  /** Under a key of its own a creation happens once, however often it is asked for. */
  create(owner: Account, payload: Record<string, unknown>, key?: string): CustomRecord {
    const intent = key === undefined ? undefined : this.#intentOf(owner, key);
    if (intent?.status === "succeeded") return this.find(owner, intent.made ?? "");
    if (intent && intent.status !== "registered") throw new Refusal("conflict", "creation_intent_closed");
    const record = this.#stored(owner, { id: `own_${randomUUID()}` }, payload);
    this.#all().push(record);
    if (intent) Object.assign(intent, { status: "succeeded", made: record.id });
    return record;
  }

  update(owner: Account, id: string, payload: Record<string, unknown>): CustomRecord {
    const known = this.find(owner, id);
    return Object.assign(known, this.#stored(owner, known, payload));
  }

  #stored(owner: Account, known: Record<string, unknown>, payload: Record<string, unknown>): CustomRecord {
    const isMcp = payload["kind"] === "custom_mcp";
    for (const [field, refusal] of [
      ["name", "name_required"],
      isMcp ? ["url", "mcp_url_required"] : ["base_url", "base_url_required"],
    ] as const) {
      if (typeof payload[field] !== "string" || !payload[field].trim()) throw new Refusal("bad_request", refusal);
    }
    const hasNew = SECRET.some((name) => payload[name] !== undefined && payload[name] !== "");
    const headers = payload["auth_headers"];
    const kept = Object.fromEntries(Object.entries(payload).filter(([name]) => !SECRET.includes(name)));
    const record = {
      ...known,
      ...kept,
      owner: owner.id,
      status: "active",
      secret_configured: payload["auth_kind"] !== "none" && (hasNew || known["secret_configured"] === true),
      auth_header_names:
        payload["auth_kind"] !== "header"
          ? []
          : typeof headers === "object" && headers
            ? Object.keys(headers)
            : (known["auth_header_names"] ?? []),
      authorized_default_policy_enabled: true,
      updated_at: new Date(this.#now() * 1000).toISOString(),
    } as unknown as CustomRecord;
    return isMcp ? record : { ...record, tool_defs: toolsOf(record) };
  }

  remove(owner: Account, id: string): void {
    const known = this.find(owner, id);
    this.#state.customConnections = this.#all().filter((one) => one !== known);
  }

  #intentOf(owner: Account, key: string): Intent | undefined {
    const intent = this.#intents.get(`${owner.id} ${key}`);
    if (!intent && !this.keepsIntents()) return undefined;
    if (!intent) throw new Refusal("not_found", "CREATION_INTENT_NOT_FOUND");
    return intent;
  }

  register(owner: Account, key: string): Intent {
    const known = this.#intents.get(`${owner.id} ${key}`);
    const intent: Intent = known ?? { status: "registered" };
    this.#intents.set(`${owner.id} ${key}`, intent);
    return intent;
  }

  /** Nothing can be made under the key any more, unless it has been. */
  cancel(owner: Account, key: string): Intent {
    const intent = this.register(owner, key);
    if (intent.status === "registered") intent.status = "cancelled";
    return intent;
  }

  seal(owner: Account, key: string): Intent {
    const intent = this.register(owner, key);
    if (intent.status === "registered") intent.status = "sealed";
    return intent;
  }

  outcome(owner: Account, key: string): object {
    const intent = this.#intentOf(owner, key);
    if (!intent) throw new Refusal("not_found", "CREATION_INTENT_NOT_FOUND");
    const { status, made } = intent;
    return { status, ...(made && { connection: withoutOwner(this.find(owner, made)) }) };
  }

  get #publications(): Publication[] {
    return this.#state.publications as Publication[];
  }

  publicationsOf(owner: Account): Publication[] {
    return this.#publications.filter((one) => one.owner === owner.id);
  }

  publish(owner: Account, connectionId: string, payload: Record<string, unknown>): Publication {
    const { kind } = this.find(owner, connectionId);
    const isOpen = ({ source_connection_id: source, review_status: status }: Publication) =>
      source === connectionId && ["reviewing", "published"].includes(status);
    if (this.publicationsOf(owner).some(isOpen)) throw new Refusal("conflict", "ALREADY_PUBLISHED");
    const id = `pub_${randomUUID()}`;
    const made = { version: "1.0.0", ...payload, id, owner: owner.id, source_connection_id: connectionId, kind };
    return this.#keep({ ...made, review_status: "reviewing" });
  }

  change(owner: Account, id: string, changes: Record<string, unknown>, from: string[]): Publication {
    const known = this.#publications.find((one) => one.id === id);
    if (known?.owner !== owner.id) throw new Refusal("not_found", "PUBLICATION_NOT_FOUND");
    if (!from.includes(known.review_status)) throw new Refusal("conflict", "PUBLICATION_STATE_CHANGED");
    return this.#keep({ ...known, ...changes });
  }

  /** As when somebody has looked at all that waits for it. */
  review(status: string): void {
    for (const one of this.#publications) {
      if (one.review_status === "reviewing") this.#keep({ ...one, review_status: status });
    }
  }

  #keep(publication: Publication): Publication {
    const kept = { ...publication, updated_at: new Date(this.#now() * 1000).toISOString() };
    const at = this.#publications.findIndex(({ id }) => id === kept.id);
    this.#state.publications = at < 0 ? [...this.#publications, kept] : this.#publications.with(at, kept);
    return kept;
  }
}

export const withoutOwner = ({ owner: _owner, ...record }: Record<string, unknown>): Record<string, unknown> => record;
