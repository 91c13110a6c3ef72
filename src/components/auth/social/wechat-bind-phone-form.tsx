import { useState } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import {
  completeWechatSignIn,
  type PendingWechatSignIn,
  sendWechatPhoneCode,
  WechatAuthError,
} from "#src/services/account/index.ts";
import { formatCnPhone, isCnPhone } from "#src/utils/account-identifiers.ts";
import { CodeStep } from "../sign-in/code-step.tsx";
import { Step, StepFault, StepLink, StepLinks } from "../sign-in/step.tsx";
import { useCodeSendState } from "../sign-in/use-code-send-state.ts";
import { type Fault, isQuiet } from "../sign-in/use-sign-in.ts";

type WechatBindPhoneFormProps = {
  /** Undefined when the sign-in is over already. */
  pending: PendingWechatSignIn | undefined;
  onBusy: (busy: boolean) => void;
  onSuccess: (phone: string) => Promise<void>;
  onRestart: () => void;
};

export function WechatBindPhoneForm({ pending, onBusy, onSuccess, onRestart }: WechatBindPhoneFormProps) {
  const { t } = useTranslation("auth");
  const [phone, setPhone] = useState("");
  const [code, setCode] = useState("");
  const [sentTo, setSentTo] = useState("");
  const [fault, setFault] = useState<Fault | undefined>(() =>
    pending ? undefined : { at: "all", text: new WechatAuthError("TICKET_INVALID").message },
  );
  const [busy, setBusy] = useState(false);
  const codes = useCodeSendState();
  const cooldown = codes.cooldownFor(phone);

  const run = async (action: (pending: PendingWechatSignIn) => Promise<void>) => {
    if (busy || !pending) return;
    const mark = (now: boolean) => (setBusy(now), onBusy(now));
    mark(true);
    setFault(undefined);
    try {
      await action(pending);
    } catch (failure) {
      const text = failure instanceof Error ? failure.message : t("wechat.errors.failed");
      const isWrongCode = failure instanceof WechatAuthError && failure.code === "SMS_CODE_INVALID";
      if (!isQuiet(failure)) setFault({ at: isWrongCode ? "code" : "all", text });
    } finally {
      mark(false);
    }
  };
  const send = () =>
    run(async (current) => {
      if (!isCnPhone(phone)) throw new WechatAuthError("PHONE_INVALID");
      if (!codes.tryStart(phone)) return;
      let pause = 0;
      try {
        pause = (await sendWechatPhoneCode(current, phone)).cooldownSeconds;
        setCode("");
        setSentTo(phone);
      } catch (failure) {
        if (failure instanceof WechatAuthError) pause = failure.retryAfterSeconds;
        throw failure;
      } finally {
        codes.finish(phone, pause);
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
        sentTo={formatCnPhone(sentTo)}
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
      <Field label={t("signIn.phone")}>
        {(control) => (
          <Input
            {...control}
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the page is there for this field
            autoFocus
            type="tel"
            autoComplete="tel-national"
            value={phone}
            onChange={({ target }) => setPhone(target.value)}
          />
        )}
      </Field>
      <StepFault fault={fault} />
      <Button type="submit" size="lg" busy={busy} disabled={!pending || cooldown > 0}>
        {cooldown ? t("signIn.sendCodeIn", { seconds: cooldown }) : t("signIn.sendCode")}
      </Button>
      <StepLinks>
        <StepLink onClick={onRestart}>{t("wechat.startAgain")}</StepLink>
      </StepLinks>
    </Step>
  );
}
