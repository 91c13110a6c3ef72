import { type ReactNode, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { useTranslation } from "#src/i18n/profile.ts";
import type { AddressChange, ChangeState } from "#src/stores/account-security/index.ts";
import { CodeForm } from "./code-form.tsx";
import { Step } from "./step.tsx";
import { Waiting } from "./waiting.tsx";

type AddressStepsProps = {
  change: AddressChange;
  state: ChangeState;
  type: "email" | "tel";
  label: string;
  note?: ReactNode;
  text?: ReactNode;
};

/** The new address, and the code that shows that it is the user's. */
export function AddressSteps({ change, state, type, label, note, text }: AddressStepsProps) {
  const { t } = useTranslation("profile");
  const [typed, setTyped] = useState("");
  const { step, busy, problem, target } = state;
  const said = problem && t(`identifier.errors.${problem.what}`);
  if (step === "target-code") {
    return (
      <CodeForm
        target={target}
        address={change.candidate}
        busy={busy}
        problem={said}
        onCode={(code) => void change.apply(code)}
        onResend={() => void change.resendTarget()}
        other={
          <Button variant="ghost" disabled={busy} onClick={change.backToTarget}>
            {t(type === "tel" ? "identifier.otherNumber" : "identifier.otherAddress")}
          </Button>
        }
      />
    );
  }
  return (
    <Step
      text={text}
      onSubmit={() => void change.sendTarget(typed)}
      actions={
        <Button type="submit" busy={busy} disabled={!typed.trim()}>
          {t("identifier.sendCode")}
        </Button>
      }
    >
      <Field
        label={label}
        note={note}
        error={problem?.what === "rateLimited" ? <Waiting address={change.normalized(typed) ?? ""} /> : said}
      >
        {(control) => (
          <Input
            {...control}
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the step is there for this field
            autoFocus
            type={type}
            autoComplete={type === "tel" ? "tel" : "email"}
            value={typed}
            onChange={({ target: { value } }) => setTyped(value)}
          />
        )}
      </Field>
    </Step>
  );
}
