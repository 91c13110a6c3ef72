import { AuthProxyError } from "#src/services/account/index.ts";
import { passwordCalls, verifyPassword } from "#src/services/account/security/index.ts";
import { endOtherSessions, forgetOthersEnding, oweOthersEnding } from "./other-sessions.ts";
import { ProvenChange } from "./proven-change.ts";
import { UnconfirmedError } from "./settle.ts";

/** A new password, after which nobody else stays signed in. */
export class PasswordChange extends ProvenChange {
  constructor() {
    super(passwordCalls, "new-password");
  }

  readonly apply = (password: string): Promise<void> =>
    this.run("change", "fallback", async (show) => {
      const flow = this.flowId;
      try {
        await oweOthersEnding();
        await this.settle(
          () => passwordCalls.apply(flow, password),
          () => isPasswordNow(password),
        );
      } catch (error) {
        if (!(error instanceof UnconfirmedError)) forgetOthersEnding();
        throw error;
      }
      // It belongs to the change, not to the page, which may be gone.
      const ended = endOtherSessions();
      show({ step: "done" });
      await ended;
    });
}

const isPasswordNow = (password: string): Promise<boolean> =>
  verifyPassword(password).then(
    () => true,
    (error: unknown) => {
      const reason = error instanceof AuthProxyError ? error.reason : "";
      if (reason === "INVALID_CODE" || reason === "NO_VERIFICATION_METHOD") return false;
      throw error;
    },
  );
