import type { ReactNode, Ref } from "react";
import type { Region } from "#shared/regions.ts";
import { useTranslation } from "#src/i18n/auth.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { regionWords } from "../gate/region-words.ts";
import { PasswordInput } from "../password-input.tsx";
import { SendCodeButton } from "./send-code-button.tsx";
import { Step, StepFault, StepLink, StepLinks } from "./step.tsx";
import { useFaultFocus } from "./use-fault-focus.ts";
import type { SignIn } from "./use-sign-in.ts";

type IdentifierStepProps = {
  signIn: SignIn;
  onForgotPassword: () => void;
  /** Goes on with what was typed where it is right. */
  onRegion: (region: Region) => void;
  /** Other ways of signing in. */
  providers?: ReactNode;
  submitRef: Ref<HTMLButtonElement>;
};

/** Who signs in, and the password unless a code takes its place. */
export function IdentifierStep({ signIn, onForgotPassword, onRegion, providers, submitRef }: IdentifierStepProps) {
  const { t } = useTranslation("auth");
  const { fault, isPhone, work, cooldown } = signIn;
  const withPassword = signIn.mode === "password";
  // Whoever turns to the password while a code is being sent has to wait for that.
  const busy = work === "password" || work === "sending";
  const [identifier, password] = [useFaultFocus(fault, "identifier"), useFaultFocus(fault, "password")];
  const changeMode = () => {
    signIn.setMode(withPassword ? "code" : "password");
    identifier.current?.focus();
  };
  const elsewhere = fault?.at === "identifier" ? fault.region : undefined;
  const identifierFault = fault?.at === "identifier" && (
    <>
      {fault.text}
      {elsewhere && (
        <Button variant="link" size="auto" className="block text-caption" onClick={() => onRegion(elsewhere)}>
          {t(regionWords[elsewhere])}
        </Button>
      )}
    </>
  );
  return (
    <Step
      title={t("signIn.title")}
      text={t(withPassword ? "signIn.welcomeBack" : "signIn.newHere")}
      onSubmit={() => void (withPassword ? signIn.passwordLogin() : signIn.sendCode())}
    >
      <Field label={t(isPhone ? "signIn.phone" : "signIn.email")} error={identifierFault}>
        {(control) => (
          <Input
            {...control}
            ref={identifier}
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the page is there for this field
            autoFocus
            type={isPhone ? "tel" : "email"}
            name="username"
            autoComplete={withPassword ? "username" : isPhone ? "tel-national" : "email"}
            value={signIn.identifier}
            onChange={({ target }) => signIn.setIdentifier(target.value)}
          />
        )}
      </Field>
      {withPassword && (
        <Field label={t("signIn.password")} error={fault?.at === "password" && fault.text}>
          {(control) => (
            <PasswordInput
              {...control}
              ref={password}
              // oxlint-disable-next-line jsx-a11y/no-autofocus -- what is still missing is typed next
              autoFocus={signIn.identifier !== ""}
              name="password"
              autoComplete="current-password"
              value={signIn.password}
              onChange={({ target }) => signIn.setPassword(target.value)}
            />
          )}
        </Field>
      )}
      <StepFault fault={fault} cooldown={cooldown} />
      {withPassword ? (
        <Button ref={submitRef} type="submit" size="lg" busy={busy}>
          {t("signIn.submit")}
        </Button>
      ) : (
        <SendCodeButton ref={submitRef} cooldown={cooldown} hasCode={signIn.hasCode} busy={busy} />
      )}
      {providers}
      <StepLinks>
        <StepLink onClick={changeMode}>{t(withPassword ? "signIn.useCode" : "signIn.usePassword")}</StepLink>
        {withPassword && <StepLink onClick={onForgotPassword}>{t("signIn.forgotPassword")}</StepLink>}
      </StepLinks>
    </Step>
  );
}
