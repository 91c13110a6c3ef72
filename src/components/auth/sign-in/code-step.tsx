import { type ReactNode, useId } from "react";
import { useTranslation } from "#src/i18n/auth.ts";
import { Button } from "#src/components/ui/button.tsx";
import { CodeField } from "./code-field.tsx";
import { DemoCodeHint } from "./demo-hint.tsx";
import type { Fault } from "./failure-texts.ts";
import { Step, StepFault, StepLink, StepLinks } from "./step.tsx";
import { useFaultFocus } from "./use-fault-focus.ts";

type CodeStepProps = {
  /** Whose account it is about. */
  identifier: string;
  /** Says where the code went. */
  text: string;
  code: string;
  onCode: (code: string) => void;
  onVerify: (code: string) => void;
  onResend: () => void;
  /** Seconds until the code can be sent again. */
  cooldown: number;
  busy: "verifying" | "sending" | undefined;
  fault: Fault | undefined;
  submit: string;
  /** Leads to another address. */
  other: ReactNode;
};

/** The code that was sent. Its last digit is the answer. */
export function CodeStep({ code, cooldown, busy, fault, ...step }: CodeStepProps) {
  const { t } = useTranslation("auth");
  const field = useFaultFocus(fault, "code");
  const id = useId();
  const atCode = fault?.at === "code";
  const resend = () => {
    // A countdown takes the place of the button.
    field.current?.focus();
    step.onResend();
  };
  return (
    <>
      <Step
        title={t("signIn.enterCode")}
        text={<span role="status">{step.text}</span>}
        onSubmit={() => step.onVerify(code)}
      >
        <div className="grid gap-1.5">
          <CodeField
            ref={field}
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the code is typed next
            autoFocus
            aria-label={t("signIn.code")}
            aria-invalid={atCode || undefined}
            aria-describedby={atCode ? id : undefined}
            // The answer would be taken for one about the code that stands here by then.
            readOnly={busy === "verifying"}
            value={code}
            onChange={step.onCode}
            onComplete={step.onVerify}
          />
          {atCode && (
            <p id={id} role="alert" className="text-caption text-error">
              {fault.text}
            </p>
          )}
        </div>
        <StepFault fault={fault} cooldown={cooldown} />
        <Button type="submit" size="lg" busy={busy === "verifying"}>
          {step.submit}
        </Button>
        <StepLinks>
          {step.other}
          {cooldown ? (
            <span className="tabular-nums">{t("signIn.resendIn", { seconds: cooldown })}</span>
          ) : (
            <StepLink busy={busy === "sending"} onClick={resend}>
              {t("signIn.resend")}
            </StepLink>
          )}
        </StepLinks>
      </Step>
      <DemoCodeHint
        identifier={step.identifier}
        onFill={(known) => {
          step.onCode(known);
          step.onVerify(known);
        }}
      />
    </>
  );
}
