import { randomInt, randomUUID } from "node:crypto";
import { BoundedMap } from "#shared/bounded-map.ts";
import { isCodeOf } from "../totp.ts";
import { takeBackupCode } from "./accounts.ts";
import { Refusal } from "./envelopes.ts";
import { drawPuzzle, PUZZLE } from "./puzzle.ts";
import type { Account } from "./state.ts";

const CHALLENGE_LIFE_S = 300;
const MAX_ATTEMPTS = 5;
/** How far the piece may lie beside its gap, in pixels. */
const TOLERANCE = 5;

type Challenge = {
  id: string;
  /** The place of the gap, the authenticator's code, or the account whose own authenticator knows it. */
  solution: { x: number } | { code: string } | { account: Account };
  attempts: number;
  pass?: string;
  expiresAt: number;
  /** A sign-in that waits for the authenticator's code. */
  stepUp?: Account;
};

/** What a request may carry to show that its user passed a challenge. */
export type ChallengePass = { challenge_id?: string; challenge_pass?: string };

/** Human checks and authenticator codes. Times are seconds since 1970. */
export class Challenges {
  readonly #challenges = new BoundedMap<string, Challenge>(1000);
  readonly #now: () => number;

  constructor(now: () => number) {
    this.#now = now;
  }

  /** Refuses when the account demands a challenge and none was passed. */
  demand(account: Account | undefined, action: string, { challenge_id = "", challenge_pass }: ChallengePass): void {
    const type = demandedOf(account, action);
    if (!account || !type) return;
    const passed = this.#challenges.get(challenge_id);
    if (passed?.pass && passed.pass === challenge_pass) {
      if (passed.expiresAt > this.#now()) return;
      throw new Refusal("bad_request", "CHALLENGE_EXPIRED");
    }
    const stepUp = type === "totp" && action === "password_login" && this.#add(codeOf(account), account);
    throw new Refusal("step_up_required", "CHALLENGE_REQUIRED", {
      type,
      action,
      ...(stepUp && { step_up_id: stepUp.id }),
    });
  }

  open(account: Account | undefined): Record<string, unknown> {
    if (account && (account.totp ?? account.challenge === "totp")) {
      return { challenge_id: this.#add(codeOf(account)).id, type: "totp", expires_in: CHALLENGE_LIFE_S };
    }
    const x = randomInt(PUZZLE.piece + 10, PUZZLE.width - PUZZLE.piece);
    const { id } = this.#add({ x });
    return { challenge_id: id, type: "slider", expires_in: CHALLENGE_LIFE_S, ...PUZZLE, ...drawPuzzle(x) };
  }

  solve(id: string, answer: { x?: number; code?: string }): { challenge_pass: string; expires_in: number } {
    const challenge = this.#challenges.get(id);
    if (!challenge) throw new Refusal("bad_request", "CHALLENGE_INVALID");
    if (challenge.expiresAt <= this.#now()) throw new Refusal("bad_request", "CHALLENGE_EXPIRED");
    if (challenge.attempts >= MAX_ATTEMPTS) throw new Refusal("bad_request", "CHALLENGE_TOO_MANY_ATTEMPTS");
    const { solution } = challenge;
    const solved =
      "x" in solution
        ? Math.abs((answer.x ?? Infinity) - solution.x) <= TOLERANCE
        : "account" in solution
          ? this.#isSecondFactor(solution.account, answer.code?.trim() ?? "")
          : answer.code?.trim() === solution.code;
    if (!solved) {
      challenge.attempts += 1;
      throw new Refusal("bad_request", "CHALLENGE_INVALID");
    }
    challenge.pass ??= randomUUID();
    return { challenge_pass: challenge.pass, expires_in: challenge.expiresAt - this.#now() };
  }

  /** The account whose sign-in the authenticator's code has completed; works once. */
  completeStepUp(id: string): Account {
    const challenge = this.#challenges.get(id);
    if (!challenge?.stepUp || !challenge.pass || challenge.expiresAt <= this.#now()) {
      throw new Refusal("not_found", "STEP_UP_TXN_NOT_FOUND");
    }
    this.#challenges.delete(id);
    return challenge.stepUp;
  }

  #isSecondFactor(account: Account, code: string): boolean {
    return isCodeOf(account.totp ?? "", code, this.#now()) || takeBackupCode(account, code);
  }

  #add(solution: Challenge["solution"], stepUp?: Account): Challenge {
    const id = `chl_${randomUUID()}`;
    const expiresAt = this.#now() + CHALLENGE_LIFE_S;
    const challenge: Challenge = { id, solution, attempts: 0, expiresAt, ...(stepUp && { stepUp }) };
    this.#challenges.set(id, challenge);
    return challenge;
  }
}

/** The authenticator that a simulated account begins with always shows the account's fixed code. */
const codeOf = (account: Account) => (account.totp ? { account } : { code: account.fixedCode ?? "000000" });

/** An authenticator adds to what proves a sign-in. It isn't asked for before a code is sent, nor for a new password. */
function demandedOf(account: Account | undefined, action: string): Account["challenge"] {
  if (!account?.totp) return account?.challenge;
  return ["password_login", "verify_code_login", "verify_sign_in_or_up_code"].includes(action) ? "totp" : undefined;
}
