import "#src/i18n/auth.ts";
import { useState } from "react";
import { useTranslation } from "#src/i18n/onboarding.ts";
import { Field, Input } from "#src/components/ui/input.tsx";
import {
  completeWechatSignIn,
  type PendingWechatSignIn,
  sendWechatPhoneCode,
  WechatAuthError,
} from "#src/services/account/social/index.ts";
import { formatCnPhone, isCnPhone, normalizeCnPhone } from "#src/utils/account-identifiers.ts";
import { CodeStep } from "../sign-in/code-step.tsx";
import type { Fault } from "../sign-in/failure-texts.ts";
import { SendCodeButton } from "../sign-in/send-code-button.tsx";
import { Step, StepFault, StepLink, StepLinks } from "../sign-in/step.tsx";
import { useCodeSendState } from "../sign-in/use-code-send-state.ts";
import { useFaultFocus } from "../sign-in/use-fault-focus.ts";
import { isQuiet } from "../sign-in/use-sign-in.ts";

type WechatBindPhoneFormProps = {
  /** Undefined when the sign-in is over already. */
  pending: PendingWechatSignIn | undefined;
  onBusy: (busy: boolean) => void;
  onSuccess: (phone: string) => Promise<void>;
  onRestart: () => void;
};

/** Where the user can mend it; elsewhere it concerns the whole step. */
const places: Partial<Record<WechatAuthError["code"], "identifier" | "code">> = {
  PHONE_INVALID: "identifier",
  ACCOUNT_LINKING_CONFLICT: "identifier",
  SMS_CODE_INVALID: "code",
  SMS_CODE_LOCKED: "code",
  SMS_CODE_EXPIRED: "code",
};

export function WechatBindPhoneForm({ pending, onBusy, onSuccess, onRestart }: WechatBindPhoneFormProps) {
  const { t } = useTranslation(["auth", "onboarding"]);
  const [phone, setPhone] = useState("");
  const [code, setCode] = useState("");
  const [sentTo, setSentTo] = useState("");
  const [fault, setFault] = useState<Fault | undefined>(() =>
    pending ? undefined : { at: "all", text: new WechatAuthError("TICKET_INVALID").message },
  );
  const [busy, setBusy] = useState(false);
  const codes = useCodeSendState();
  const to = normalizeCnPhone(phone);
  const cooldown = codes.cooldownFor(to);
  const field = useFaultFocus(fault, "identifier");

  const run = async (action: (pending: PendingWechatSignIn) => Promise<void>) => {
    if (busy || !pending) return;
    const mark = (now: boolean) => (setBusy(now), onBusy(now));
    mark(true);
    setFault(undefined);
    try {
      await action(pending);
    } catch (failure) {
      const code = failure instanceof WechatAuthError ? failure.code : undefined;
      // WeChat itself had no account before, so it is the number that has one with another WeChat.
      const isTaken = code === "ACCOUNT_LINKING_CONFLICT";
      if (isTaken) setSentTo("");
      const said = failure instanceof Error ? failure.message : t("wechat.errors.failed");
      const text = isTaken ? t("wechat.errors.phoneTaken") : said;
      if (!isQuiet(failure)) setFault({ at: (code && places[code]) ?? "all", text });
    } finally {
      mark(false);
    }
  };
  const send = () =>
    run(async (current) => {
      if (!isCnPhone(phone)) throw new WechatAuthError("PHONE_INVALID");
      if (!codes.tryStart(to)) return codes.hasCode(to) ? setSentTo(to) : undefined;
      try {
        codes.sent(to, (await sendWechatPhoneCode(current, to)).cooldownSeconds);
        setCode("");
        setSentTo(to);
      } catch (failure) {
        const pause = failure instanceof WechatAuthError ? failure.retryAfterSeconds : 0;
        codes.finish(to, pause);
        if (!pause) throw failure;
        setFault({ at: "pause" });
      }
    });
  const complete = (entered: string) =>
    run(async (current) => {
      await completeWechatSignIn(current, sentTo, entered);
      await onSuccess(sentTo);
    });

  if (sentTo) {
    return (
      <CodeStep
        identifier={sentTo}
        text={t("onboarding:desktopWelcome.login.codeSentTo", { identifier: formatCnPhone(sentTo) })}
        code={code}
        onCode={setCode}
        onVerify={(entered) => void complete(entered)}
        onResend={() => void send()}
        cooldown={cooldown}
        busy={busy ? "verifying" : undefined}
        fault={fault}
        submit={t("signIn.submit")}
        other={<StepLink onClick={() => setSentTo("")}>{t("signIn.otherPhone")}</StepLink>}
      />
    );
  }
  return (
    <Step title={t("wechat.phoneTitle")} text={t("wechat.phoneText")} onSubmit={() => void send()}>
      <Field label={t("signIn.phone")} error={fault?.at === "identifier" && fault.text}>
        {(control) => (
          <Input
            {...control}
            ref={field}
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the page is there for this field
            autoFocus
            type="tel"
            autoComplete="tel-national"
            value={phone}
            onChange={({ target }) => setPhone(target.value)}
          />
        )}
      </Field>
      <StepFault fault={fault} cooldown={cooldown} />
      <SendCodeButton cooldown={cooldown} hasCode={codes.hasCode(to)} busy={busy} disabled={!pending} />
      <StepLinks>
        <StepLink onClick={onRestart}>{t("wechat.startAgain")}</StepLink>
      </StepLinks>
    </Step>
  );
}
