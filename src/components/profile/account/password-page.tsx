import { useState } from "react";
import { validatePassword } from "#src/components/auth/forgot-password/reset-texts.ts";
import { PasswordInput } from "#src/components/auth/password-input.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { Field } from "#src/components/ui/input.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { useTranslation } from "#src/i18n/profile.ts";
import {
  type ChangeState,
  endOtherSessions,
  type PasswordChange,
  passwordChange,
  useOthersEnding,
} from "#src/stores/account-security/index.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { useSettingsNav } from "../settings/use-settings-nav.ts";
import { Proof } from "./change/proof.tsx";
import { DoneView, Step, StepProblem } from "./change/step.tsx";
import { useChange } from "./change/use-change.ts";

/** Another password. Nobody else stays signed in after it. */
export function PasswordPage() {
  return (
    <SubViewLayout>
      <PasswordFlow />
    </SubViewLayout>
  );
}

function PasswordFlow() {
  const [change, state] = useChange(passwordChange);
  if (state.step === "done") return <PasswordChanged />;
  if (state.step === "new-password") return <NewPassword change={change} state={state} />;
  return <Proof change={change} state={state} />;
}

function NewPassword({ change, state }: { change: PasswordChange; state: ChangeState }) {
  const { t } = useTranslation("profile");
  const user = useAuthStore(({ userInfo }) => userInfo);
  const [password, setPassword] = useState("");
  const [repeated, setRepeated] = useState("");
  const [complaint, setComplaint] = useState<ReturnType<typeof validatePassword>>();
  // What was said about the password before isn't true of this one.
  const what = complaint ? undefined : state.problem?.what;
  const isAboutPassword = what === "policyViolation" || what === "samePassword";
  const said = what && t(`identifier.errors.${what}`);
  const submit = () => {
    const found = validatePassword(password, repeated);
    setComplaint(found);
    if (!found) void change.apply(password);
  };
  return (
    <Step
      onSubmit={submit}
      actions={
        <Button type="submit" busy={state.busy}>
          {t("passwordPage.save")}
        </Button>
      }
    >
      {/* Tells a password manager whose password this is. */}
      <input hidden readOnly autoComplete="username" value={user?.email || user?.phone_number || ""} />
      <Field
        label={t("passwordPage.new")}
        note={t("passwordPage.note")}
        error={
          complaint && complaint !== "different" ? t("identifier.errors.policyViolation") : isAboutPassword && said
        }
      >
        {(control) => (
          <PasswordInput
            {...control}
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the step is there for this field
            autoFocus
            autoComplete="new-password"
            value={password}
            onChange={({ target }) => setPassword(target.value)}
          />
        )}
      </Field>
      <Field label={t("passwordPage.repeat")} error={complaint === "different" && t("passwordPage.different")}>
        {(control) => (
          <PasswordInput
            {...control}
            autoComplete="new-password"
            value={repeated}
            onChange={({ target }) => setRepeated(target.value)}
          />
        )}
      </Field>
      {!isAboutPassword && <StepProblem>{said}</StepProblem>}
    </Step>
  );
}

function PasswordChanged() {
  const { t } = useTranslation("profile");
  const { gotoSection } = useSettingsNav();
  const { state } = useOthersEnding();
  const isLeft = state === "partial" || state === "failed" || state === "unavailable";
  return (
    <DoneView
      title={t("passwordPage.done")}
      text={state !== "idle" && <span role="status">{t(`passwordPage.ending.${state}`)}</span>}
      action={t("identifier.done")}
      onDone={() => gotoSection("account")}
    >
      {isLeft && (
        <Button variant="outline" className="justify-self-start" onClick={() => void endOtherSessions()}>
          {t("passwordPage.endAgain")}
        </Button>
      )}
    </DoneView>
  );
}
