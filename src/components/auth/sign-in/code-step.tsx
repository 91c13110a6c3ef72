import { useId } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import { Button } from "#src/components/ui/button.tsx";
import { CODE_LENGTH } from "#src/utils/account-identifiers.ts";
import { CodeField } from "./code-field.tsx";
import { Step, StepFault, StepLinks } from "./step.tsx";
import { useFaultFocus } from "./use-fault-focus.ts";
import type { SignIn } from "./use-sign-in.ts";

/** The code that was sent. Its last digit signs in by itself. */
export function CodeStep({ signIn, sentTo }: { signIn: SignIn; sentTo: string }) {
  const { t } = useTranslation(["auth", "onboarding"]);
  const { fault, cooldown, work, code } = signIn;
  const field = useFaultFocus(fault, "code");
  const id = useId();
  const atCode = fault?.at === "code";
  return (
    <Step
      title={t("signIn.enterCode")}
      text={t("onboarding:desktopWelcome.login.codeSentTo", { identifier: sentTo })}
      onSubmit={() => void signIn.verifyCode()}
    >
      <div className="grid gap-1.5">
        <CodeField
          ref={field}
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the code is typed next
          autoFocus
          aria-label={t("signIn.code")}
          aria-invalid={atCode || undefined}
          aria-describedby={atCode ? id : undefined}
          value={code}
          onChange={signIn.setCode}
          onComplete={(whole) => void signIn.verifyCode(whole)}
        />
        {atCode && (
          <p id={id} role="alert" className="text-caption text-error">
            {fault.text}
          </p>
        )}
      </div>
      <StepFault fault={fault} />
      <Button type="submit" size="lg" busy={work === "verifying"} disabled={code.length < CODE_LENGTH}>
        {t("signIn.submit")}
      </Button>
      <StepLinks>
        <Button variant="link" size="auto" className="text-footnote" onClick={signIn.changeIdentifier}>
          {t(signIn.isPhone ? "signIn.otherPhone" : "signIn.otherEmail")}
        </Button>
        {cooldown ? (
          <span className="tabular-nums">{t("signIn.resendIn", { seconds: cooldown })}</span>
        ) : (
          <Button
            variant="link"
            size="auto"
            className="text-footnote"
            busy={work === "sending"}
            onClick={() => void signIn.sendCode()}
          >
            {t("signIn.resend")}
          </Button>
        )}
      </StepLinks>
    </Step>
  );
}
