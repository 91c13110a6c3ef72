import { type ReactNode, useId, useState } from "react";
import { CodeField } from "#src/components/auth/sign-in/code-field.tsx";
import { DemoCodeHint } from "#src/components/auth/sign-in/demo-hint.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/profile.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { useCooldown } from "#src/stores/account-security/index.ts";
import { CODE_LENGTH } from "#src/utils/account-identifiers.ts";
import { Step } from "./step.tsx";
import { useSelectedOnProblem } from "./use-selected-on-problem.ts";

type CodeFormProps = {
  /** Where the code went, as the cloud shows it. */
  target: string | undefined;
  /** For its pause. */
  address: string;
  busy: boolean;
  problem: string | undefined;
  onCode: (code: string) => void;
  onResend: () => void;
  /** Leads to another way. */
  other?: ReactNode;
};

/** The code that was sent. Its last digit is the answer. */
export function CodeForm({ target, address, busy, problem, onCode, onResend, other }: CodeFormProps) {
  const { t } = useTranslation("profile");
  const [code, setCode] = useState("");
  const field = useSelectedOnProblem(problem);
  const cooldown = useCooldown(address);
  const user = useAuthStore(({ userInfo }) => userInfo);
  const problemId = useId();
  const resend = () => {
    // A countdown takes the place of the button.
    field.current?.focus();
    onResend();
  };
  return (
    <div>
      <Step
        title={t("identifier.codeTitle")}
        text={
          <span role="status">{target ? t("identifier.codeSent", { target }) : t("identifier.codeSentSomewhere")}</span>
        }
        onSubmit={() => code.length === CODE_LENGTH && onCode(code)}
        actions={
          <>
            <Button type="submit" busy={busy} disabled={code.length < CODE_LENGTH}>
              {t("identifier.continue")}
            </Button>
            {other}
          </>
        }
      >
        <div className="grid gap-1.5">
          <CodeField
            ref={field}
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the code is typed next
            autoFocus
            aria-label={t("identifier.code")}
            aria-invalid={problem ? true : undefined}
            aria-describedby={problemId}
            readOnly={busy}
            value={code}
            onChange={setCode}
            onComplete={onCode}
          />
          {problem && (
            <p id={problemId} role="alert" className="text-caption text-error">
              {problem}
            </p>
          )}
          <p className="text-footnote text-tertiary">
            {cooldown ? (
              <span className="tabular-nums">{t("identifier.resendIn", { seconds: cooldown })}</span>
            ) : (
              <Button variant="link" size="auto" className="text-footnote" disabled={busy} onClick={resend}>
                {t("identifier.resend")}
              </Button>
            )}
          </p>
        </div>
      </Step>
      <DemoCodeHint identifier={user?.email || user?.phone_number || ""} onFill={onCode} />
    </div>
  );
}
