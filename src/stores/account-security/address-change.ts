import { getRecoveryEmailStatus, identifierCalls, recoveryEmailCalls } from "#src/services/account/security/index.ts";
import type { AddressCalls } from "#src/services/account/security/index.ts";
import { CODE_LENGTH, isEmail, normalizeEmail } from "#src/utils/account-identifiers.ts";
import {
  isExplicitNonCnPhone,
  maskedEmail,
  normalizeAccountPhoneIdentifier,
  samePhone,
} from "#src/utils/account-phone.ts";
import { getRegion, regionFacts, SessionBoundaryError, standingNow, type UserInfo } from "#src/utils/session/index.ts";
import { persistUserInfo, useAuthStore } from "../auth/index.ts";
import { cooldownOf, sendOneCode } from "./code-pauses.ts";
import { ProvenChange, type Show } from "./proven-change.ts";

type Kind = {
  calls: AddressCalls;
  /** The one spelling of a new address; undefined when it can't be one. */
  normalized: (typed: string) => string | undefined;
  /** How the cloud shows the present address, where it never tells it whole. */
  shown?: () => Promise<string>;
  /** Whether the account has this address by now, as the cloud knows it and as it shows it, also before the change. */
  holds: (candidate: string, masked: string, before: string | undefined) => Promise<boolean | undefined>;
  /** What the rest of the interface has to learn. */
  known?: (candidate: string) => void;
  /** Nothing new is proven: what is there goes. */
  removes?: true;
};

/** A new phone number or e-mail address, which counts once its owner has entered the code that went there. */
export class AddressChange extends ProvenChange {
  readonly #kind: Kind;
  #candidate = "";
  /** What the cloud showed before anything was changed; undefined when that isn't known. */
  #before: string | undefined;
  /** Who got the newest code. */
  #holder = "";

  constructor(kind: Kind) {
    super(kind.calls, kind.removes ? "confirm" : "target");
    this.#kind = kind;
  }

  protected override async proven(show: Show): Promise<void> {
    if (this.#kind.removes) await this.#apply(show);
  }

  /** Tries once more to take the address away. */
  readonly finish = (): Promise<void> => this.run("change", "fallback", (show) => this.#apply(show));

  readonly sendTarget = (typed: string): Promise<void> =>
    this.run("target", "sendFailed", async (show) => {
      const candidate = this.#kind.normalized(typed);
      if (!candidate) return show({ problem: { at: "target", what: "invalidIdentifier" } });
      const isUnderWay = cooldownOf(candidate) > 0;
      if (isUnderWay && this.#holder !== candidate) return show({ problem: { at: "target", what: "rateLimited" } });
      if (!isUnderWay) await this.#sendCode(show, candidate);
      show({ step: "target-code" });
    });

  readonly resendTarget = (): Promise<void> =>
    this.run("target-code", "sendFailed", async (show) => {
      if (cooldownOf(this.#candidate) === 0) await this.#sendCode(show, this.#candidate);
    });

  readonly backToTarget = (): void => this.state.setState({ step: "target", problem: undefined });

  readonly normalized = (typed: string): string | undefined => this.#kind.normalized(typed);

  /** For the pause of its codes. */
  get candidate(): string {
    return this.#candidate;
  }

  async #sendCode(show: Show, candidate: string): Promise<void> {
    const flow = this.flowId;
    const before = this.#kind.shown?.().catch(() => undefined);
    const sent = await sendOneCode(candidate, () => this.#kind.calls.sendTargetCode(flow, candidate));
    this.#before = await before;
    this.#candidate = candidate;
    this.#holder = candidate;
    show({ target: sent.masked ?? (candidate.includes("@") ? maskedEmail(candidate) : "") });
  }

  readonly apply = (code: string): Promise<void> =>
    this.run("target-code", "fallback", async (show) => {
      if (code.length === CODE_LENGTH) await this.#apply(show, code);
    });

  async #apply(show: Show, code?: string): Promise<void> {
    const { calls, holds, known } = this.#kind;
    const flow = this.flowId;
    let usableAt: string | undefined;
    await this.settle(
      async () => (usableAt = await calls.apply(flow, code)),
      () => holds(this.#candidate, this.state.getState().target, this.#before),
    );
    known?.(this.#candidate);
    show({ step: "done", usableAt });
  }
}

export type AddressChangeName = "phone" | "email" | "recovery-email" | "no-recovery-email";

const emailAddress = (typed: string) => {
  const address = normalizeEmail(typed);
  return isEmail(address) ? address : undefined;
};

async function newProfile() {
  await useAuthStore.getState().refreshUserInfo();
  return useAuthStore.getState().userInfo;
}

/** Shows the new address at once; the cloud's own spelling follows. */
function tellProfile(change: Partial<UserInfo>): void {
  const { userInfo, refreshUserInfo } = useAuthStore.getState();
  if (userInfo) persistUserInfo({ ...userInfo, ...change }, standingNow(), useAuthStore.setState);
  refreshUserInfo().catch((error: unknown) => {
    if (!(error instanceof SessionBoundaryError)) console.info("[account-identifier] refresh user info failed:", error);
  });
}

const shownRecoveryEmail = async () => (await getRecoveryEmailStatus()).maskedEmail ?? "";

const kinds: Record<AddressChangeName, () => Kind> = {
  phone: () => ({
    calls: identifierCalls("phone"),
    // A foreign number without its code would be a stranger's in China.
    normalized: (typed) =>
      regionFacts().phones === "china" && isExplicitNonCnPhone(typed)
        ? undefined
        : normalizeAccountPhoneIdentifier(typed, getRegion()),
    holds: async (candidate) => samePhone((await newProfile())?.phone_number ?? "", candidate),
    known: (phone_number) => tellProfile({ phone_number }),
  }),
  email: () => ({
    calls: identifierCalls("email"),
    normalized: emailAddress,
    holds: async (candidate) => (await newProfile())?.email.toLowerCase() === candidate,
    known: (email) => tellProfile({ email }),
  }),
  "recovery-email": () => ({
    calls: recoveryEmailCalls("set"),
    normalized: emailAddress,
    shown: shownRecoveryEmail,
    // Two addresses may look the same.
    holds: async (_candidate, masked, before) =>
      (await shownRecoveryEmail()) !== masked ? false : before === undefined || before === masked ? undefined : true,
  }),
  "no-recovery-email": () => ({
    calls: recoveryEmailCalls("remove"),
    normalized: () => undefined,
    holds: async () => (await getRecoveryEmailStatus()).state === "none",
    removes: true,
  }),
};

export const newAddressChange = (name: AddressChangeName): AddressChange => new AddressChange(kinds[name]());
