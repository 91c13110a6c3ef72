import { useRef, useState } from "react";
import { t } from "#src/i18n/auth.ts";
import {
  initForgotPassword,
  resetForgotPassword,
  type ResetChannel,
  sendForgotPasswordCode,
  verifyForgotPassword,
} from "#src/services/account/index.ts";
import { runWithAuthChallenge } from "#src/stores/auth/index.ts";
import { CODE_LENGTH, isCnPhone, isEmail, normalizeCnPhone, normalizeEmail } from "#src/utils/account-identifiers.ts";
import type { Fault } from "../sign-in/failure-texts.ts";
import { useCodeSendState } from "../sign-in/use-code-send-state.ts";
import { isQuiet } from "../sign-in/use-sign-in.ts";
import {
  formatForgotPasswordError,
  invalidIdentifier,
  isAttemptOver,
  rateLimitRetryAfter,
  validatePassword,
} from "./reset-texts.ts";

export type ResetStep = "identifier" | "channel" | "code" | "password" | "success";

const isPrimary = ({ type }: ResetChannel) => type === "email" || type === "phone";
const isRecovery = ({ type }: ResetChannel) => type === "recovery_email";

/** The way to a new password: who, by which channel, the code that came, the password. */
export function usePasswordReset(isPhone: boolean, startIdentifier: string) {
  const [step, setStep] = useState<ResetStep>("identifier");
  const [identifier, setIdentifier] = useState(startIdentifier);
  const [flow, setFlow] = useState({ id: "", channels: [] as ResetChannel[] });
  const [channelId, setChannelId] = useState("");
  const [code, setCode] = useState("");
  const [password, setPassword] = useState("");
  const [repeated, setRepeated] = useState("");
  const [fault, setFault] = useState<Fault>();
  const [busy, setBusy] = useState(false);
  const running = useRef(false);
  const codes = useCodeSendState();
  // Another account can have a channel of the same id.
  const to = `${flow.id} ${channelId}`;

  const run = async (at: Exclude<Fault["at"], "pause">, action: () => Promise<void>): Promise<void> => {
    if (running.current) return;
    running.current = true;
    setFault(undefined);
    setBusy(true);
    try {
      await action();
    } catch (error) {
      if (isQuiet(error)) return;
      const isOver = isAttemptOver(error);
      if (isOver) setStep("identifier");
      setFault({ at: isOver ? "all" : at, text: formatForgotPasswordError(error, isPhone) });
    } finally {
      running.current = false;
      setBusy(false);
    }
  };

  const startFlow = () =>
    run("identifier", async () => {
      const typed = identifier.trim();
      if (!(isPhone ? isCnPhone : isEmail)(typed))
        return setFault({ at: "identifier", text: invalidIdentifier(isPhone) });
      const { flow_id, channels } = await initForgotPassword(isPhone ? normalizeCnPhone(typed) : normalizeEmail(typed));
      setFlow({ id: flow_id, channels });
      // What was typed or chosen while the cloud was asked isn't what its answer is about.
      setIdentifier(typed);
      setChannelId((channels.find(isPrimary) ?? channels.find(isRecovery))?.id ?? "");
      setCode("");
      setPassword("");
      setRepeated("");
      setStep("channel");
    });

  const sendSelectedChannel = () =>
    run("all", async () => {
      if (!flow.id || !channelId) return;
      if (!codes.tryStart(to)) return codes.hasCode(to) ? setStep("code") : undefined;
      try {
        const sent = await runWithAuthChallenge({
          action: "forgot_password_send_code",
          flow_id: flow.id,
          operation: (pass) => sendForgotPasswordCode(flow.id, channelId, pass),
        });
        codes.sent(to, Math.ceil(sent.cooldown));
        setChannelId(channelId);
        setCode("");
        setStep("code");
      } catch (error) {
        const pause = rateLimitRetryAfter(error);
        codes.finish(to, pause);
        if (!pause) throw error;
        setFault({ at: "pause" });
      }
    });

  const verifyCode = (entered: string) =>
    run("code", async () => {
      if (!flow.id) return setStep("identifier");
      // A guess that can't be right would count as one.
      if (entered.trim().length < CODE_LENGTH)
        return setFault({ at: "code", text: t("auth:forgotPasswordPage.errors.codeRequired") });
      await runWithAuthChallenge({
        action: "forgot_password_verify_code",
        flow_id: flow.id,
        operation: (pass) => verifyForgotPassword(flow.id, entered.trim(), pass),
      });
      setStep("password");
    });

  const resetPassword = () =>
    run("password", async () => {
      const complaint = validatePassword(password, repeated);
      const at = complaint === "different" ? "repeated" : "password";
      if (complaint) return setFault({ at, text: t(`auth:forgotPasswordPage.errors.${complaint}`) });
      await resetForgotPassword(flow.id, password);
      setStep("success");
    });

  return {
    step,
    /** A fault of the step that is left would say nothing true about the next one. */
    goTo: (next: "identifier" | "channel") => {
      setFault(undefined);
      setStep(next);
    },
    identifier,
    setIdentifier,
    channels: flow.channels,
    channelId,
    setChannelId,
    code,
    setCode,
    password,
    setPassword,
    repeated,
    setRepeated,
    fault,
    busy,
    cooldown: codes.cooldownFor(to),
    hasCode: codes.hasCode(to),
    startFlow,
    sendSelectedChannel,
    verifyCode,
    resetPassword,
  };
}
