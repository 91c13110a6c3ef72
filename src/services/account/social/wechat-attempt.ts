import { Scope } from "#shared/scope.ts";
import {
  REGION_STORAGE_KEY,
  regionFacts,
  SessionBoundaryError,
  standingNow,
  subscribeRegion,
  subscribeSessionEpochBoundary,
} from "#src/utils/session/index.ts";
import { listen } from "../../page/listen.ts";
import { WechatAuthError } from "./wechat-error.ts";

/** WeChat knows the user, and the account still wants a phone number. */
export type PendingWechatSignIn = {
  readonly status: "phone_required";
  readonly id: string;
  readonly expiresAt: number;
  readonly wechatNickname?: string;
};

const LONGEST_WAIT = 10 * 60_000;

let handles = 0;

/** One way through WeChat's steps. It ends with its region, its session, its ticket, or when another one begins. */
export class WechatAttempt {
  readonly standing = standingNow();
  readonly life = new Scope();
  pending: PendingWechatSignIn | undefined;
  #ticket = "";
  #busy = true;
  #failure: Error | undefined;
  readonly #aborted = new AbortController();
  readonly #startedAt = Date.now();

  static #active: WechatAttempt | undefined;

  static get active(): WechatAttempt | undefined {
    return WechatAttempt.#active;
  }

  constructor() {
    if (regionFacts().socialAccounts !== "wechat") throw new WechatAuthError("REGION_UNAVAILABLE");
    WechatAttempt.#active?.end();
    WechatAttempt.#active = this;
    const leftRegion = () => this.end(new WechatAuthError("REGION_UNAVAILABLE"));
    listen(this.life, window, "storage", ({ key }) => {
      if (key === REGION_STORAGE_KEY || key === null) leftRegion();
    });
    this.life.add(subscribeRegion(leftRegion));
    this.life.add(subscribeSessionEpochBoundary(() => this.end(new SessionBoundaryError())));
  }

  get signal(): AbortSignal {
    return this.#aborted.signal;
  }

  /** Every answer passes here before it counts. */
  check(): void {
    if (this.#failure) throw this.#failure;
    if (regionFacts().socialAccounts !== "wechat") throw new WechatAuthError("REGION_UNAVAILABLE");
    this.standing.check();
    if (WechatAttempt.#active !== this) throw new WechatAuthError("TICKET_INVALID");
    if (this.pending && Date.now() >= this.pending.expiresAt) throw new WechatAuthError("TICKET_EXPIRED");
  }

  waitForPhone(ticket: string, lifetimeSeconds: number, wechatNickname: string | undefined): PendingWechatSignIn {
    this.check();
    if (!ticket.trim()) throw new WechatAuthError("TICKET_INVALID");
    if (!(lifetimeSeconds > 0)) throw new WechatAuthError("TICKET_EXPIRED");
    const expiresAt = this.#startedAt + Math.min(lifetimeSeconds * 1000, LONGEST_WAIT);
    if (expiresAt <= Date.now()) throw new WechatAuthError("TICKET_EXPIRED");
    const timer = setTimeout(() => this.end(new WechatAuthError("TICKET_EXPIRED")), expiresAt - Date.now());
    this.life.add(() => clearTimeout(timer));
    this.#ticket = ticket;
    this.#busy = false;
    this.pending = Object.freeze({
      status: "phone_required",
      id: `wechat-${++handles}`,
      expiresAt,
      ...(wechatNickname && { wechatNickname }),
    });
    return this.pending;
  }

  /** Runs one request of the phone step at a time, with the ticket that no screen sees. */
  async withTicket<Result>(run: (ticket: string) => Promise<Result>): Promise<Result> {
    this.check();
    if (this.#busy) throw new WechatAuthError("IN_PROGRESS");
    this.#busy = true;
    try {
      return await run(this.#ticket);
    } finally {
      this.#busy = false;
    }
  }

  end(failure?: Error): void {
    this.#failure ??= failure;
    if (WechatAttempt.#active === this) WechatAttempt.#active = undefined;
    this.life.end();
    this.#aborted.abort();
  }
}
