import { randomBytes, randomUUID } from "node:crypto";
import type { Reply } from "../../http/serve.ts";
import { awaitOutsideAnswer } from "../../outside-answers.ts";
import { type Device, keptFor } from "../device.ts";
import { ok, refusal } from "../replies.ts";
import { type Channel, messengersOf } from "./store.ts";

export type Token = { client_id: string; sequence: number };
type Attempt = {
  id: string;
  channelId: number;
  /** How many of the preparations are done. */
  prepared: number;
  code: string;
  answer: "none" | "allowed" | "refused";
  endsAt: number;
};

const PREPARATIONS = ["install_node", "install_cli", "install_skills", "verify", "bind", "oauth"];
const LIFE_MS = 600_000;
const STALE = 95018;

/** How an agent gets to read what its owner has at Feishu or WeCom. The device goes on with it whoever looks. */
export class DataAccess {
  readonly #device: Device;
  readonly #attempts = new Map<number, Attempt>();
  /** The last number that each client has used; earlier ones come too late. */
  readonly #passed = new Map<string, number>();
  /** What the next preparation fails with. */
  fails: { code: string; class?: string; retry?: string } | undefined;
  readonly tokens: Token[] = [];

  constructor(device: Device) {
    this.#device = device;
  }

  /** Those that still run, by their channel. */
  get running(): number[] {
    for (const id of this.#attempts.keys()) this.#refresh(id);
    return [...this.#attempts.keys()];
  }

  begin(channel: Channel, token: Token | undefined, expected?: string): Reply {
    if (token && this.#isPassed(token)) return refusal(409, "a newer attempt runs", { code: STALE });
    const running = this.#attempts.get(channel.id);
    if (expected && running && running.id !== expected) return refusal(409, "another attempt runs", { code: STALE });
    const attempt: Attempt = {
      id: `att-${randomUUID()}`,
      channelId: channel.id,
      prepared: 0,
      code: randomBytes(6).toString("hex"),
      answer: "none",
      endsAt: this.#device.world.now() + LIFE_MS,
    };
    this.#attempts.set(channel.id, attempt);
    awaitOutsideAnswer(attempt.code, (as) => this.answer(channel.id, as !== undefined));
    this.#tell(channel, { data_access_status: "preparing", data_access_attempt_id: attempt.id });
    return this.told(channel);
  }

  #isPassed(token: Token): boolean {
    this.tokens.push(token);
    const isPassed = (this.#passed.get(token.client_id) ?? 0) >= token.sequence;
    if (!isPassed) this.#passed.set(token.client_id, token.sequence);
    return isPassed;
  }

  pause(channel: Channel, through: Token, expected?: string): Reply {
    const running = this.#attempts.get(channel.id);
    if (expected && running && running.id !== expected) return refusal(409, "another attempt runs", { code: STALE });
    if ((this.#passed.get(through.client_id) ?? 0) < through.sequence)
      this.#passed.set(through.client_id, through.sequence);
    if (this.#attempts.delete(channel.id)) this.#tell(channel, { data_access_status: "paused" });
    return this.told(channel);
  }

  answer(channelId: number, isAllowed: boolean): void {
    const attempt = this.#attempts.get(channelId);
    if (attempt && attempt.prepared >= PREPARATIONS.length) attempt.answer = isAllowed ? "allowed" : "refused";
  }

  /** Goes on with its own work. Only a check asks the messenger. */
  #refresh(channelId: number, asks = false): void {
    const attempt = this.#attempts.get(channelId);
    const channel = messengersOf(this.#device).find(channelId);
    if (!attempt || !channel) return void this.#attempts.delete(channelId);
    const end = (next: Record<string, unknown>) => {
      this.#attempts.delete(channelId);
      this.#tell(channel, next);
    };
    if (this.#device.world.now() >= attempt.endsAt) return end({ data_access_status: "expired" });
    if (asks && attempt.answer === "allowed") return end({ data_access_status: "on" });
    if (asks && attempt.answer === "refused")
      return end({ data_access_status: "error", data_access_error_code: "login_denied" });
  }

  #prepare(channel: Channel): void {
    const attempt = this.#attempts.get(channel.id);
    if (!attempt || attempt.prepared >= PREPARATIONS.length) return;
    if (this.fails) {
      const { code, class: kind, retry } = this.fails;
      this.fails = undefined;
      this.#attempts.delete(channel.id);
      const failure = { data_access_error_class: kind, data_access_error_retry: retry };
      return this.#tell(channel, { data_access_status: "error", data_access_error_code: code, ...failure });
    }
    attempt.prepared++;
    const step = PREPARATIONS[attempt.prepared];
    this.#tell(channel, {
      data_access_status: step ? "preparing" : "pending",
      ...(step && { data_access_prepare_step: step }),
    });
  }

  #tell(channel: Channel, next: Record<string, unknown>): void {
    for (const name of Object.keys(channel)) if (name.startsWith("data_access_error_")) delete channel[name];
    delete channel["unified_state"];
    messengersOf(this.#device).change(channel, next);
  }

  told(channel: Channel, how: "told" | "read" | "check" = "told"): Reply {
    this.#refresh(channel.id, how === "check");
    if (how !== "told") this.#prepare(channel);
    const attempt = this.#attempts.get(channel.id);
    const isWaiting = attempt !== undefined && attempt.prepared >= PREPARATIONS.length;
    const host = channel["domain"] === "lark" ? "accounts.larksuite.com" : "accounts.feishu.cn";
    return ok({
      status: channel["data_access_status"] ?? "none",
      attempt_id: attempt?.id ?? "",
      ...(this.#device.pace === 0 && { interval: 0.02 }),
      error_message: "device-own-words: /var/lib/tolv/cli.log",
      channel,
      ...(isWaiting &&
        channel.kind === "feishu" && {
          verification_url: `https://${host}/oauth/v1/device/verify?user_code=${attempt.code}`,
        }),
    });
  }
}

export const dataAccessOf = keptFor((device) => new DataAccess(device));
