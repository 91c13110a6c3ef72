import { createStore } from "zustand";
import { isAccountRefused, isRateLimitedError } from "#src/services/account/index.ts";
import type { BegunProof, IdentityChannel, ProofCalls } from "#src/services/account/security/index.ts";
import { CODE_LENGTH } from "#src/utils/account-identifiers.ts";
import { SessionBoundaryError, standingNow } from "#src/utils/session/index.ts";
import { useAuthStore } from "../auth/index.ts";
import { cooldownOf, sendOneCode } from "./code-pauses.ts";
import { endings, mayHaveHappened, namesOf, type Problem, reasons, statusOf, wrongSecret } from "./refusals.ts";
import { NothingChangedError, settle, UnconfirmedError } from "./settle.ts";

export type ChangeStep =
  | "closed"
  | "loading"
  | "methods"
  | "password"
  | "code"
  | "target"
  | "target-code"
  | "new-password"
  | "confirm"
  | "done";

/** Where a password or a code is entered. */
const secretSteps: readonly ChangeStep[] = ["password", "code", "target-code"];

/** Where on the page something went wrong. */
export type Place = "methods" | "secret" | "target" | "target-code" | "change";

export type ChangeState = {
  step: ChangeStep;
  channels: readonly IdentityChannel[];
  /** How the user proves whose account it is. */
  chosen: IdentityChannel | undefined;
  busy: boolean;
  problem: { at: Place; what: Problem } | undefined;
  /** The new address as the cloud shows it. */
  target: string;
  /** From when on it counts, where that isn't at once. */
  usableAt: string | undefined;
};

const closed: ChangeState = {
  step: "closed",
  channels: [],
  chosen: undefined,
  busy: false,
  problem: undefined,
  target: "",
  usableAt: undefined,
};

const isCodeChannel = ({ type }: IdentityChannel) => type === "email" || type === "phone";
const isSelectable = (channel: IdentityChannel) => isCodeChannel(channel) || channel.type === "password";
/** The address that codes of this way go to, for their pauses. */
export const addressOf = ({ type, masked = "" }: IdentityChannel): string => `${type} ${masked}`;

/** Puts on the page what has changed, unless the user has given it up. */
export type Show = (change: Partial<ChangeState>) => void;

type Begun = Omit<BegunProof, "expiresIn"> & { endsAt: number };
/** What the cloud keeps open for one way of proving. A code is good only there. */
type Way = { flowId: string; channel: IdentityChannel; endsAt: number; hasCode: boolean };

const endOf = (seconds: number) => (seconds > 0 ? Date.now() + seconds * 1000 : Infinity);

/**
 * A change of the account that wants proof of whose it is, from the first step to the last. It outlives its page: a code
 * that is under way can still be entered when the user comes back.
 */
export class ProvenChange {
  readonly standing = standingNow();
  readonly state = createStore<ChangeState>(() => closed);
  readonly #calls: ProofCalls;
  readonly #afterProof: ChangeStep;
  readonly #ways = new Map<string, Way>();
  #unused: Begun | undefined;
  #proven: { flowId: string; endsAt: number } | undefined;
  #mayHaveHappened = false;
  /** Answers of an earlier beginning are dropped. */
  #round = 0;

  constructor(calls: ProofCalls, afterProof: ChangeStep) {
    this.#calls = calls;
    this.#afterProof = afterProof;
  }

  /** For a page that opens. */
  readonly open = (): void => {
    const { step, busy } = this.state.getState();
    const isOver = [this.#unused, this.#proven, ...this.#ways.values()].every(
      (one) => !one || one.endsAt <= Date.now(),
    );
    if (step === "closed" || (isOver && !busy && step !== "loading" && step !== "done")) void this.restart();
  };

  /** For a page that closes. What the user has begun goes on where it was, as long as the cloud keeps it open. */
  readonly leave = (): void => {
    if (this.state.getState().step === "done") this.cancel();
  };

  readonly cancel = (): void => {
    this.#forget();
    this.state.setState(closed);
  };

  #forget(): void {
    this.#round++;
    this.#ways.clear();
    this.#unused = undefined;
    this.#proven = undefined;
    this.#mayHaveHappened = false;
  }

  readonly restart = async (why?: Problem): Promise<void> => {
    this.#forget();
    const round = this.#round;
    const problem = why && { at: "methods" as const, what: why };
    this.state.setState({ ...closed, step: "loading", problem });
    try {
      const begun = await this.#begin();
      if (round !== this.#round) return;
      this.#unused = begun;
      const channels = begun.channels.filter(isSelectable);
      const missing = channels.length === 0 && { at: "methods" as const, what: "noVerificationMethod" as const };
      this.state.setState({ step: "methods", channels, problem: missing || problem });
    } catch (error) {
      if (round !== this.#round) return;
      this.state.setState({ step: "methods" });
      // Not every cloud offers every change.
      this.#tell("methods", error, statusOf(error) === 404 ? "unsupported" : "methodLoadFailed");
    }
  };

  readonly backToMethods = (): void => this.state.setState({ step: "methods", problem: undefined });

  readonly choose = (channel: IdentityChannel): Promise<void> =>
    this.run("methods", "sendFailed", async (show) => {
      show({ chosen: channel });
      if (!isCodeChannel(channel)) return show({ step: "password" });
      const way = await this.#wayOf(channel);
      if (cooldownOf(addressOf(channel)) === 0) await this.#sendCode(way);
      else if (!way.hasCode) return show({ problem: { at: "methods", what: "rateLimited" } });
      show({ step: "code" });
    });

  readonly resend = (): Promise<void> =>
    this.run("secret", "sendFailed", async () => {
      const { chosen } = this.state.getState();
      if (chosen && cooldownOf(addressOf(chosen)) === 0) await this.#sendCode(await this.#wayOf(chosen));
    });

  async #sendCode(way: Way): Promise<void> {
    const { expiresIn } = await sendOneCode(addressOf(way.channel), () =>
      this.#calls.sendCode(way.flowId, way.channel.id),
    );
    way.hasCode = true;
    way.endsAt = endOf(expiresIn);
  }

  /** Takes the password or the code. */
  readonly prove = (secret: string): Promise<void> =>
    this.run("secret", "verifyFailed", async (show) => {
      const { chosen } = this.state.getState();
      if (!chosen || !secret || (isCodeChannel(chosen) && secret.length < CODE_LENGTH)) return;
      const way = await this.#wayOf(chosen);
      const verify = async () => {
        if (!isCodeChannel(chosen)) await this.#calls.sendCode(way.flowId, way.channel.id);
        return this.#calls.verify(way.flowId, secret);
      };
      const { flowId, expiresIn } = await verify().catch(async (error: unknown) => {
        if (!isUnanswered(error)) throw error;
        return verify().catch((again: unknown) => {
          // A code is used up by the try that got no answer. If it was wrong, the next step is refused.
          if (!isCodeChannel(chosen) || !namesOf(again).includes("INVALID_CODE")) throw again;
          return { flowId: way.flowId, expiresIn: 0 };
        });
      });
      show({ step: this.#afterProof });
      this.#ways.clear();
      this.#proven = { flowId, endsAt: endOf(expiresIn) };
      await this.proven(show);
    });

  /** What follows without a further word of the user. */
  protected proven(_show: Show): Promise<void> | void {}

  /** The way that the proof has opened. */
  protected get flowId(): string {
    if (!this.#proven || this.#proven.endsAt <= Date.now()) throw new EndedError();
    return this.#proven.flowId;
  }

  /** Makes the change itself, and finds out what became of it when no answer comes. */
  protected async settle(change: () => Promise<unknown>, holds: () => Promise<boolean | undefined>): Promise<void> {
    await settle(change, holds, this.#mayHaveHappened).catch((error: unknown) => {
      this.#mayHaveHappened ||= error instanceof UnconfirmedError || error instanceof NothingChangedError;
      throw error;
    });
  }

  /** Runs one step at a time. `otherwise` is what a refusal means whose reason says nothing. */
  protected async run(
    at: Place,
    otherwise: Problem | ((error: unknown) => Problem),
    step: (show: Show) => Promise<void> | void,
  ): Promise<void> {
    if (this.state.getState().busy) return;
    const round = this.#round;
    this.state.setState({ busy: true, problem: undefined });
    try {
      await step((change) => {
        if (round !== this.#round) throw new CancelledError();
        this.state.setState(change);
      });
    } catch (error) {
      if (round === this.#round) this.#tell(at, error, typeof otherwise === "function" ? otherwise(error) : otherwise);
    }
    if (round === this.#round) this.state.setState({ busy: false });
  }

  #tell(at: Place, error: unknown, otherwise: Problem): void {
    if (error instanceof SessionBoundaryError) return;
    if (isAccountRefused(error)) return useAuthStore.getState().markSessionExpired("account change refused");
    const state = this.state.getState();
    const ending = error instanceof EndedError ? "flowExpired" : endingOf(error, state);
    if (ending) return void this.restart(ending);
    this.state.setState({ problem: { at, what: problemOf(error, state) ?? otherwise } });
  }

  /** A way of its own for each channel, so that a second one doesn't spoil the code of the first. */
  async #wayOf(channel: IdentityChannel): Promise<Way> {
    const known = this.#ways.get(channel.id);
    if (known && known.endsAt <= Date.now()) throw new EndedError();
    if (known) return known;
    const { flowId, channels, endsAt } = this.#unused ?? (await this.#begin());
    if (endsAt <= Date.now()) throw new EndedError();
    this.#unused = undefined;
    const own = channels.find((one) => addressOf(one) === addressOf(channel)) ?? channel;
    const way = { flowId, channel: own, endsAt, hasCode: false };
    this.#ways.set(channel.id, way);
    return way;
  }

  async #begin(): Promise<Begun> {
    const { expiresIn, ...begun } = await this.#calls.begin();
    return { ...begun, endsAt: endOf(expiresIn) };
  }
}

/** The time that the cloud gives has run out. */
class EndedError extends Error {}
/** The user has given it up; nothing is said. */
class CancelledError extends Error {}

const isUnanswered = (error: unknown) =>
  mayHaveHappened(error) && !(error instanceof SessionBoundaryError || error instanceof CancelledError);

const isWrongSecret = (error: unknown) => namesOf(error).some((name) => wrongSecret.includes(name));

function endingOf(error: unknown, { step, chosen }: ChangeState): Problem | undefined {
  // The cloud no longer takes the proof, and nothing on this step could mend it.
  if (isWrongSecret(error) && !secretSteps.includes(step))
    return chosen?.type === "password" ? "invalidPassword" : "flowExpired";
  return namesOf(error)
    .map((name) => endings[name])
    .find(Boolean);
}

function problemOf(error: unknown, { step }: ChangeState): Problem | undefined {
  if (error instanceof UnconfirmedError) return "unconfirmed";
  if (error instanceof NothingChangedError) return "nothingChanged";
  if (isRateLimitedError(error)) return "rateLimited";
  if (isWrongSecret(error)) return step === "password" ? "invalidPassword" : "invalidCode";
  const names = namesOf(error);
  return Object.entries(reasons).find(([name]) => names.includes(name))?.[1];
}
