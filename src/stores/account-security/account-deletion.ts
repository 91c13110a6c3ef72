import { AuthProxyError, isAccountRefused, vornAuthedQcapJSONWithStatus } from "#src/services/account/index.ts";
import { deregisterCalls, deregisterConfirm } from "#src/services/account/security/index.ts";
import { useAuthStore } from "../auth/index.ts";
import { rememberFarewell } from "./farewell.ts";
import { type Problem, ProvenChange, statusOf } from "./proven-change.ts";

/** Nothing else but an end that is under way stands against another one. */
const otherwise = (error: unknown): Problem => (statusOf(error) === 409 ? "inProgress" : "fallback");

/** The end of the account. After it nobody is signed in to it any more, here or elsewhere. */
export class AccountDeletion extends ProvenChange {
  #isUncertain = false;

  constructor() {
    super(deregisterCalls, "confirm");
  }

  readonly apply = (): Promise<void> =>
    this.run("change", otherwise, async (show) => {
      const flow = this.flowId;
      try {
        await this.settle(() => this.#ask(flow), isAccountGone);
      } catch (error) {
        this.#isUncertain = !(error instanceof AuthProxyError);
        throw error;
      }
      show({ step: "done" });
      rememberFarewell();
      await useAuthStore.getState().logout();
    });

  async #ask(flow: string): Promise<void> {
    await deregisterConfirm(flow).catch((error: unknown) => {
      // It is what the try before has begun, whose answer was lost.
      const isUnderWay = error instanceof AuthProxyError && error.reason === "DELETION_IN_PROGRESS";
      if (!isUnderWay || !this.#isUncertain) throw error;
    });
  }
}

/** The cloud no longer knows whoever asks. */
const isAccountGone = (): Promise<boolean> =>
  vornAuthedQcapJSONWithStatus("GET", "/api/vorn/v1/me").then(
    () => false,
    (error: unknown) => {
      if (isAccountRefused(error)) return true;
      throw error;
    },
  );
