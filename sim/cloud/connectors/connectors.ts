import { createHash, randomBytes, randomUUID } from "node:crypto";
import { BoundedMap } from "#shared/bounded-map.ts";
import { Refusal } from "../envelopes.ts";
import type { Account, CloudState, Connection } from "../state.ts";
import { type Service, SERVICES } from "./services.ts";

/** One try to connect an account, from the first request to what became of it. */
export type Attempt = {
  state: string;
  owner: Account;
  service: Service;
  /** The account that is renewed. */
  renews: Connection | undefined;
  status: "pending" | "active" | "failed" | "cancelled";
  error: string | undefined;
  /** Seconds since 1970. */
  expiresAt: number;
  /** Where the browser finds back to the application. */
  callbackScheme: string | undefined;
  /** What the user confirms at services that show a code. */
  userCode: string;
  /** Feishu makes an application for the user before it asks who they are. */
  needsApplication: boolean;
  completion: { capability: string; nonceHash: string; keyHash: string } | undefined;
  connection: Connection | undefined;
  /** The connection of the user's own that is signed in to, in place of an account. */
  own: Own | undefined;
};
type Own = { id: string; name: string; status: string; secret_configured?: unknown };
/** What was decided for one agent and one connector, as it was sent. */
type Policy = Record<string, unknown> & { enabled?: unknown };

/** For tests: what a cloud does wrong now and then. */
export type ConnectorTrouble = {
  /** The catalogue shows a new account only at this reading. */
  showsAtReading: number;
  refusesCancel: boolean;
  /** How long an attempt may take. */
  secondsForAttempt: number;
  /** A renewed account keeps its old credential. */
  keepsGeneration: boolean;
  /** The home's own users begin without any account, too. */
  beginsEmpty: boolean;
};

/** One page plays the services for the clouds of both regions. */
const opened = new BoundedMap<string, { attempt: Attempt; connectors: Connectors }>(1000);

/** The try to which the page of a service belongs. */
export function attemptAt({ searchParams }: URL): { attempt: Attempt; connectors: Connectors } | undefined {
  const code = searchParams.get("user_code");
  if (code) return [...opened.values()].find(({ attempt }) => attempt.userCode === code);
  return opened.get(searchParams.get("state") ?? "");
}

/** What the home's own users have connected. Whoever makes an account begins without any. */
const AT_FIRST: [service: string, name: string, status: Connection["status"]][] = [
  ["gmail", "robin.vale@example.com", "active"],
  ["gmail", "parents.class2b@example.com", "active"],
  ["google-calendar", "Family", "active"],
  ["notion", "Robin's pages", "expired"],
  ["feishu", "林知远", "active"],
];

/** The accounts that users have with outside services, and how they get them. */
export class Connectors {
  readonly trouble: ConnectorTrouble = {
    showsAtReading: 1,
    refusesCancel: false,
    secondsForAttempt: 600,
    keepsGeneration: false,
    beginsEmpty: false,
  };
  readonly #state: CloudState;
  readonly #now: () => number;
  readonly #attempts = new BoundedMap<string, Attempt>(1000);
  /** Accounts that the catalogue doesn't show yet, with the readings that are left until then. */
  readonly #hidden = new Map<string, number>();

  constructor(state: CloudState, now: () => number) {
    this.#state = state;
    this.#now = now;
  }

  /** All accounts of a user, as the catalogue shows them. */
  connectionsOf(owner: Account): Connection[] {
    this.#begin(owner);
    return this.#state.connections.filter((one) => one.owner === owner.id && !this.#hidden.has(one.id));
  }

  catalogueWasRead(): void {
    for (const [id, left] of this.#hidden) {
      if (left > 1) this.#hidden.set(id, left - 1);
      else this.#hidden.delete(id);
    }
  }

  connection(owner: Account, id: string): Connection {
    this.#begin(owner);
    const found = this.#state.connections.find((one) => one.id === id && one.owner === owner.id);
    if (!found) throw new Refusal("not_found", "CONNECTION_NOT_FOUND");
    return found;
  }

  revoke(connection: Connection): void {
    Object.assign(connection, { status: "revoked", updatedAt: this.#now() });
  }

  remove(connection: Connection): void {
    this.#state.connections = this.#state.connections.filter((one) => one !== connection);
  }

  policiesOf(owner: Account, agent: string): Policy[] {
    const own = `${owner.id} ${agent} `;
    return Object.entries(this.#state.connectorPolicies).flatMap(([key, policy]) =>
      key.startsWith(own) ? [policy] : [],
    );
  }

  /** All that was decided before about this agent and this connector goes. */
  decide(owner: Account, agent: string, connector: string, policy: Policy): Policy {
    const kept = { ...policy, agent_id: agent, updated_at: new Date(this.#now() * 1000).toISOString() };
    this.#state.connectorPolicies[`${owner.id} ${agent} ${connector}`] = kept;
    return kept;
  }

  policyOf(owner: Account, agent: string, connector: string): Policy | undefined {
    return this.#state.connectorPolicies[`${owner.id} ${agent} ${connector}`];
  }

  open(owner: Account, serviceId: string, renews: Connection | undefined, callbackScheme?: string): Attempt {
    const service = SERVICES.find(({ id }) => id === serviceId);
    if (!service || service.signIn === "device") throw new Refusal("not_found", "CONNECTOR_NOT_FOUND");
    return this.#opened(owner, service, { renews, callbackScheme });
  }

  openOwn(owner: Account, own: Own, callbackScheme?: string): Attempt {
    const service: Service = {
      id: "own-connection",
      name: own.name,
      category: "",
      description: "",
      signIn: "oauth",
      tools: [],
    };
    return this.#opened(owner, service, { own, callbackScheme });
  }

  #opened(
    owner: Account,
    service: Service,
    more: Partial<Pick<Attempt, "renews" | "own" | "callbackScheme">>,
  ): Attempt {
    const attempt: Attempt = {
      state: randomBytes(24).toString("base64url"),
      owner,
      service,
      renews: undefined,
      status: "pending",
      error: undefined,
      expiresAt: this.#now() + this.trouble.secondsForAttempt,
      callbackScheme: undefined,
      userCode: randomBytes(4).toString("hex").toUpperCase(),
      needsApplication: service.signIn === "feishu",
      completion: undefined,
      connection: undefined,
      own: undefined,
      ...more,
    };
    this.#attempts.set(attempt.state, attempt);
    opened.set(attempt.state, { attempt, connectors: this });
    return attempt;
  }

  attempt(state: string, owner?: Account): Attempt {
    const found = this.#attempts.get(state);
    if (!found || (owner && found.owner.id !== owner.id)) throw new Refusal("not_found", "AUTHORIZATION_NOT_FOUND");
    if (found.status === "pending" && found.expiresAt <= this.#now()) {
      Object.assign(found, { status: "failed", error: "authorization_expired" });
    }
    return found;
  }

  get latest(): Attempt | undefined {
    return [...this.#attempts.values()].at(-1);
  }

  cancel(attempt: Attempt): void {
    if (this.trouble.refusesCancel) throw new Refusal("unavailable", "CANCEL_UNAVAILABLE");
    if (attempt.status === "pending") attempt.status = "cancelled";
  }

  /** Only whoever gets the answer may complete the attempt, and must know what these are the hashes of. */
  claim(attempt: Attempt, nonceHash: string, keyHash: string): string {
    if (attempt.status !== "pending" || attempt.completion) throw new Refusal("conflict", "ALREADY_CLAIMED");
    const capability = randomBytes(32).toString("base64url");
    attempt.completion = { capability, nonceHash, keyHash };
    return capability;
  }

  mayComplete({ completion }: Attempt, given: { capability: string; nonce: string; key: string }): boolean {
    return (
      completion?.capability === given.capability &&
      completion.nonceHash === sha256(given.nonce) &&
      completion.keyHash === sha256(given.key)
    );
  }

  /** What the user answers on the service's page. Undefined refuses. */
  answer(attempt: Attempt, as: string | undefined): void {
    if (as === undefined) this.refuse(attempt, "access_denied");
    else if (attempt.needsApplication) attempt.needsApplication = false;
    else this.complete(attempt, as);
  }

  refuse(attempt: Attempt, error: string): void {
    if (attempt.status === "pending") Object.assign(attempt, { status: "failed", error });
  }

  /** The user has agreed, as this account of the service. */
  complete(attempt: Attempt, name: string): Connection {
    if (attempt.status !== "pending") throw new Refusal("conflict", "AUTHORIZATION_ENDED");
    const { renews, owner, service, own } = attempt;
    if (own) {
      const about = { id: own.id, owner: owner.id, service: service.id, name, generation: 1, updatedAt: this.#now() };
      const signedIn: Connection = { ...about, status: "active" };
      Object.assign(own, { status: "active", secret_configured: true });
      Object.assign(attempt, { status: "active", connection: signedIn });
      return signedIn;
    }
    if (renews && renews.name !== name) {
      this.refuse(attempt, "oauth_account_mismatch");
      throw new Refusal("conflict", "ANOTHER_ACCOUNT");
    }
    const known = this.#state.connections.find(
      (one) => one.owner === owner.id && one.service === service.id && one.name === name,
    );
    const connection: Connection = known ?? {
      id: `con_${randomUUID()}`,
      owner: owner.id,
      service: service.id,
      name,
      status: "active",
      generation: 0,
      updatedAt: 0,
    };
    if (!known) this.#state.connections.push(connection);
    if (!renews || !this.trouble.keepsGeneration) connection.generation++;
    Object.assign(connection, { status: "active", updatedAt: this.#now() });
    if (this.trouble.showsAtReading > 1) this.#hidden.set(connection.id, this.trouble.showsAtReading - 1);
    Object.assign(attempt, { status: "active", connection });
    return connection;
  }

  #begin(owner: Account): void {
    if (this.#state.connectionsBegun.includes(owner.id)) return;
    this.#state.connectionsBegun.push(owner.id);
    const isOfHome = owner.announcedAs !== undefined && !this.trouble.beginsEmpty;
    for (const [at, [service, name, status]] of (isOfHome ? AT_FIRST : []).entries()) {
      const updatedAt = this.#now() - 3 * 86_400;
      const id = `${service}-${at + 1}-${owner.id.slice(-8)}`;
      this.#state.connections.push({ id, owner: owner.id, service, name, status, generation: 1, updatedAt });
    }
  }
}

const sha256 = (text: string) => createHash("sha256").update(text).digest("hex");
