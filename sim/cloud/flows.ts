import { randomInt, randomUUID } from "node:crypto";
import { BoundedMap } from "#shared/bounded-map.ts";
import { isPassword, masked } from "./accounts.ts";
import { Refusal } from "./envelopes.ts";
import type { Account } from "./state.ts";

const FLOW_LIFE_S = 600;
const COOLDOWN_S = 60;
const MAX_WRONG_CODES = 5;

/** A way to reach the user, or the password as proof. */
export type Channel = { id: string; type: "password" | "email" | "phone" | "recovery_email"; masked?: string };

export type FlowPurpose =
  | "code-login"
  | "sign-in-or-up"
  | "forgot-password"
  | "change-password"
  | "deregister"
  | "recovery-email"
  | "identifier"
  | "second-factor"
  | "social-phone";

type Proof = { kind: "code"; to: string; code: string } | { kind: "password"; account: Account };

export type Flow = {
  id: string;
  purpose: FlowPurpose;
  account?: Account;
  /** Whom the codes of a flow without channels go to. */
  identifier?: string;
  proof?: Proof;
  wrongCodes: number;
  proven: boolean;
  expiresAt: number;
  /** What the purpose keeps for its later steps. */
  notes: Record<string, string>;
};

/** A mail or message that the cloud would have sent. */
export type Delivery = { to: string; code: string; purpose: string };

/** Step-by-step proofs of identity: codes to a contact, or the password. Times are seconds since 1970. */
export class Flows {
  readonly #flows = new BoundedMap<string, Flow>(1000);
  readonly #lastSent = new BoundedMap<string, number>(1000);
  readonly #now: () => number;
  readonly #deliver: (delivery: Delivery) => void;

  constructor(now: () => number, deliver: (delivery: Delivery) => void) {
    this.#now = now;
    this.#deliver = deliver;
  }

  open(purpose: FlowPurpose, about: Pick<Flow, "account" | "identifier"> & { notes?: Flow["notes"] }): Flow {
    const flow: Flow = {
      id: `flow_${randomUUID()}`,
      purpose,
      wrongCodes: 0,
      proven: false,
      expiresAt: this.#now() + FLOW_LIFE_S,
      notes: {},
      ...about,
    };
    this.#flows.set(flow.id, flow);
    return flow;
  }

  /** The open flow. With an account, only that account's. */
  find(id: string, purpose: FlowPurpose, account?: Account): Flow {
    const flow = this.#flows.get(id);
    if (flow?.purpose !== purpose) throw new Refusal("bad_request", "FLOW_INVALID");
    if (account && flow.account?.id !== account.id) throw new Refusal("forbidden", "SUBJECT_MISMATCH");
    if (flow.expiresAt <= this.#now()) throw new Refusal("bad_request", "FLOW_EXPIRED");
    if (flow.wrongCodes >= MAX_WRONG_CODES) throw new Refusal("bad_request", "FLOW_LOCKED");
    return flow;
  }

  accountOf(id: string | undefined): Account | undefined {
    return this.#flows.get(id ?? "")?.account;
  }

  /** The flow after its proof; its last step may run. */
  findProven(id: string, purpose: FlowPurpose, account?: Account): Flow {
    const flow = this.find(id, purpose, account);
    if (!flow.proven) throw new Refusal("bad_request", "FLOW_INVALID");
    return flow;
  }

  sendCode(flow: Flow, to: string, account = flow.account): { ok: true; cooldown: number; expires_in: number } {
    const wait = (this.#lastSent.get(to) ?? -Infinity) + COOLDOWN_S - this.#now();
    if (wait > 0) throw new Refusal("rate_limited", "RATE_LIMIT_EXCEEDED", { retry_after: wait });
    this.#lastSent.set(to, this.#now());
    const code = account?.fixedCode ?? String(randomInt(1_000_000)).padStart(6, "0");
    flow.proof = { kind: "code", to, code };
    flow.expiresAt = this.#now() + FLOW_LIFE_S;
    this.#deliver({ to, code, purpose: flow.purpose });
    return { ok: true, cooldown: COOLDOWN_S, expires_in: FLOW_LIFE_S };
  }

  /** Moves the flow onto one of the account's channels and sends a code where the channel takes one. */
  useChannel(flow: Flow, channelId: string): { ok: true; cooldown: number; expires_in: number } {
    const account = flow.account;
    const channel = account && channelsOf(account).find(({ id }) => id === channelId);
    if (!channel) throw new Refusal("bad_request", "INVALID_CHANNEL");
    if (channel.type !== "password") return this.sendCode(flow, contactOf(account, channel.type));
    flow.proof = { kind: "password", account };
    return { ok: true, cooldown: 0, expires_in: FLOW_LIFE_S };
  }

  /** Takes the code or the password. Five wrong ones lock the flow. */
  prove(flow: Flow, secret: string): { flow_id: string; expires_in: number } {
    const proof = flow.proof;
    const right = proof?.kind === "password" ? isPassword(proof.account, secret) : proof?.code === secret.trim();
    if (!right) {
      flow.wrongCodes += 1;
      throw new Refusal("bad_request", flow.wrongCodes >= MAX_WRONG_CODES ? "FLOW_LOCKED" : "INVALID_CODE");
    }
    flow.proven = true;
    delete flow.proof;
    return { flow_id: flow.id, expires_in: FLOW_LIFE_S };
  }

  close(flow: Flow): void {
    this.#flows.delete(flow.id);
  }
}

export const opened = (flow: Flow) => ({ flow_id: flow.id, expires_in: FLOW_LIFE_S });

export function channelsOf(account: Account): Channel[] {
  const channels: Channel[] = [];
  if (account.password) channels.push({ id: "ch_password", type: "password" });
  if (account.email) channels.push({ id: "ch_email", type: "email", masked: masked(account.email) });
  if (account.phone) channels.push({ id: "ch_phone", type: "phone", masked: masked(account.phone) });
  if (account.recoveryEmail) {
    channels.push({ id: "ch_recovery", type: "recovery_email", masked: masked(account.recoveryEmail) });
  }
  return channels;
}

function contactOf(account: Account, type: "email" | "phone" | "recovery_email"): string {
  return (type === "recovery_email" ? account.recoveryEmail : account[type]) ?? "";
}
