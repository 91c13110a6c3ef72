import { useRef, useState } from "react";
import { useIsThere } from "#src/hooks/use-is-there.ts";
import { hasUnknownOutcome, isAccountRefused } from "#src/services/account/index.ts";
import {
  confirmTotpEnroll,
  disableTotp,
  generateBackupCodes,
  getAccountMfaStatus,
  initTotpDisable,
  initTotpEnroll,
  type OwnerProof,
  sendTotpEnrollCode,
  type TotpChange,
} from "#src/services/account/security/index.ts";
import { NothingChangedError, sendOneCode, settle, UnconfirmedError } from "#src/stores/account-security/index.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { SessionBoundaryError, standingNow } from "#src/utils/session/index.ts";
import { formatMfaError, formatPasswordError } from "./mfa-errors.ts";

type Action = "enable" | "disable";
type View =
  | { at: "status" }
  /** Whose account it is: by password, or by a code that went to its address. */
  | { at: "owner"; action: Action; sentTo?: string }
  | { at: "scan" | "disable"; change: TotpChange }
  | { at: "making-codes" }
  | { at: "codes"; codes: string[] }
  | { at: "done"; isOn: boolean };

/** For the pause of the codes that show whose account it is. */
export const OWNER_CODE = "second-factor";

/** The way of an authenticator into the account and out of it. */
export function useSecondFactor(reload: () => void) {
  const [view, setView] = useState<View>({ at: "status" });
  const [busy, setBusy] = useState(false);
  const [problem, setProblem] = useState("");
  const running = useRef(false);
  const isThere = useIsThere();
  /** A try got no answer, so a later refusal may only say that it had worked. */
  const mayHaveHappened = useRef(false);

  const go = (next: View) => {
    setProblem("");
    setView(next);
  };
  const run = async (step: () => Promise<View | undefined>, say = formatMfaError) => {
    if (running.current) return;
    const { isOver, take } = standingNow(isThere);
    running.current = true;
    setBusy(true);
    setProblem("");
    try {
      const next = await step();
      if (next) take(next, setView);
    } catch (error) {
      if (error instanceof SessionBoundaryError || isOver()) return;
      // The token was renewed before: a 401 that names no reason is about the password.
      const isPassword = say === formatPasswordError && (error as { reason?: unknown }).reason === "";
      if (isAccountRefused(error) && !isPassword) useAuthStore.getState().markSessionExpired("second factor refused");
      else setProblem(say(error));
    } finally {
      running.current = false;
      setBusy(false);
    }
  };
  const confirm = (change: () => Promise<void>, isOn: boolean) =>
    settle(change, async () => (await getAccountMfaStatus()).totp_bound === isOn, mayHaveHappened.current).catch(
      (error: unknown) => {
        mayHaveHappened.current ||= error instanceof UnconfirmedError || error instanceof NothingChangedError;
        throw error;
      },
    );

  const makeCodes = () =>
    run(async () => {
      // A second set only takes the place of the first.
      const codes = await generateBackupCodes().catch((error: unknown) => {
        if (!hasUnknownOutcome(error) || error instanceof SessionBoundaryError) throw error;
        return generateBackupCodes();
      });
      return { at: "codes", codes };
    });

  return {
    view,
    busy,
    problem,
    begin: (action: Action) => {
      mayHaveHappened.current = false;
      go({ at: "owner", action });
    },
    end: () => {
      go({ at: "status" });
      reload();
    },
    showOwner: (proof: OwnerProof, action: Action) =>
      run(
        async () =>
          action === "enable"
            ? { at: "scan", change: await initTotpEnroll(proof) }
            : { at: "disable", change: await initTotpDisable(proof) },
        "password" in proof ? formatPasswordError : formatMfaError,
      ),
    sendOwnerCode: (action: Action) =>
      run(async () => {
        const { masked = "" } = await sendOneCode(OWNER_CODE, sendTotpEnrollCode);
        return { at: "owner", action, sentTo: masked };
      }),
    enable: async ({ txnId }: TotpChange, code: string) => {
      await run(async () => {
        await confirm(() => confirmTotpEnroll(txnId, code), true);
        return { at: "making-codes" };
      });
    },
    makeCodes,
    renewCodes: () => {
      go({ at: "making-codes" });
    },
    disable: ({ txnId }: TotpChange, code: string) =>
      run(async () => {
        await confirm(() => disableTotp(txnId, code), false);
        return { at: "done", isOn: false };
      }),
    finish: () => go({ at: "done", isOn: true }),
  };
}
