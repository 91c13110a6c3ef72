import { withinTime } from "#shared/within-time.ts";
import { AuthProxyError, isAccountRefused, vornAuthedQcapJSONWithStatus } from "#src/services/account/index.ts";
import { deregisterCalls, deregisterConfirm } from "#src/services/account/security/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { useAuthStore } from "../auth/index.ts";
import { rememberFarewell } from "./farewell.ts";
import { ProvenChange } from "./proven-change.ts";
import { type Problem, statusOf } from "./refusals.ts";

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
      const owner = tokenStorage.getUserSub();
      let isDone = false;
      const ask = async () => {
        isDone = await this.#ask(flow);
      };
      try {
        await this.settle(ask, isAccountGone);
      } catch (error) {
        this.#isUncertain = !(error instanceof AuthProxyError);
        throw error;
      }
      show({ step: "done" });
      await leaveNotes(isDone ? owner : undefined);
      // The account goes all the same.
      await useAuthStore
        .getState()
        .logout()
        .catch((error: unknown) => console.warn("[deregister] signing out failed after the deletion:", error));
    });

  /** Answers whether the account is gone already, and not only about to go. */
  async #ask(flow: string): Promise<boolean> {
    try {
      return (await deregisterConfirm(flow)).state === "done";
    } catch (error) {
      // It is what the try before has begun, whose answer was lost.
      const isUnderWay = error instanceof AuthProxyError && error.reason === "DELETION_IN_PROGRESS";
      if (!isUnderWay || !this.#isUncertain) throw error;
      return false;
    }
  }
}

/** How long the sign-out waits for the notes to go. */
const NOTES_PATIENCE = 5000;

/** What this computer has noted for an account goes once that is gone. Of notes that stay the farewell tells. */
async function leaveNotes(gone: string | undefined): Promise<void> {
  const forget = desktop()?.portableMemory?.forgetAccount;
  // Also for a window that starts anew before it is known.
  rememberFarewell(forget !== undefined);
  if (!forget || gone === undefined) return;
  try {
    await withinTime(NOTES_PATIENCE, forget(gone), () => new Error("they take too long"));
    rememberFarewell(false);
  } catch (error) {
    console.warn("[deregister] the notes on this computer may not be deleted:", error);
  }
}

/** Whether the cloud no longer knows whoever asks. One that is about to go can be read for a while, as if it stayed. */
const isAccountGone = (): Promise<true | undefined> =>
  vornAuthedQcapJSONWithStatus("GET", "/api/vorn/v1/me").then(
    () => undefined,
    (error: unknown) => {
      if (isAccountRefused(error)) return true;
      throw error;
    },
  );
