import "#src/i18n/auth.ts";
import { useNavigate } from "@tanstack/react-router";
import { type ReactNode, useRef } from "react";
import { factsOf, type Region } from "#shared/regions.ts";
import type { DemoAccount } from "#shared/demo-accounts.ts";
import { useTranslation } from "#src/i18n/onboarding.ts";
import { demoAccount } from "#src/utils/demo-account.ts";
import { formatCnPhone } from "#src/utils/account-identifiers.ts";
import { desktop, isDetachedChat } from "#src/utils/desktop.ts";
import { ConsentDialog } from "../consent/consent-dialog.tsx";
import { DesktopLoginConsent } from "../consent/login-consent.tsx";
import { useDesktopLoginConsent } from "../consent/use-login-consent.ts";
import { Gate } from "../gate/gate.tsx";
import type { AuthReturnSource } from "../return-sources.ts";
import { GoogleSignIn } from "../social/google-sign-in.tsx";
import { WechatSignIn } from "../social/wechat-sign-in.tsx";
import { CodeStep } from "./code-step.tsx";
import { DemoAccountHint } from "./demo-hint.tsx";
import type { SignInPlace } from "./failure-texts.ts";
import { IdentifierStep } from "./identifier-step.tsx";
import { StepLink } from "./step.tsx";
import { useFinishSignIn } from "./use-finish-sign-in.ts";
import { useSignIn, type SignInStart } from "./use-sign-in.ts";

/**
 * A browser may ask, too: there the provider's button says what is missing. A chat in a window of its own leaves it to
 * the main window, whose sign-in holds for both.
 */
const offers = (provider: "google" | "wechat"): boolean => {
  const host = desktop();
  return !host || (!isDetachedChat() && (host.clouds?.providers?.includes(provider) ?? false));
};

type SignInPageProps = {
  region: Region;
  place: SignInPlace;
  start: SignInStart;
  /** Chooses the region. */
  corner: ReactNode;
  /** Signs in elsewhere, with what was typed here. */
  onRegion: (region: Region, identifier: string) => void;
  /** The page that was asked for; without one the account decides. */
  redirectTo?: string | undefined;
  /** Tells password recovery where to come back to. */
  source?: AuthReturnSource;
};

/** Signing in to one region's cloud. A change of the region is a new page. */
export function SignInPage({ region, place, start, corner, onRegion, redirectTo, source }: SignInPageProps) {
  const { t } = useTranslation(["auth", "onboarding"]);
  const navigate = useNavigate();
  const consent = useDesktopLoginConsent(region);
  const onSignedIn = useFinishSignIn(region, redirectTo);
  const signIn = useSignIn({ region, place, start, consent, onSignedIn });
  const demo = demoAccount(region);
  const facts = factsOf(region);
  const submit = useRef<HTMLButtonElement>(null);

  const openPasswordRecovery = async () => {
    if (facts.asksConsentFirst && !(await consent.requestConsent())) return;
    const identifier = signIn.identifier.trim();
    await navigate({
      to: "/forgot-password",
      search: {
        region,
        loginMode: "password",
        method: signIn.isPhone ? "phone" : "email",
        ...(source && { source }),
        ...(identifier && { identifier }),
        ...(redirectTo && { redirectTo }),
      },
    });
  };
  const fillIn = (account: DemoAccount) => {
    signIn.setIdentifier(account.identifier);
    signIn.setPassword(account.password);
    submit.current?.focus();
  };
  return (
    <Gate
      busy={signIn.work !== undefined}
      corner={corner}
      footer={<DesktopLoginConsent checked={consent.termsChecked} onChange={consent.changeTerms} />}
    >
      {signIn.sentTo === undefined ? (
        <IdentifierStep
          signIn={signIn}
          submitRef={submit}
          onForgotPassword={() => void openPasswordRecovery()}
          onRegion={(other) => onRegion(other, signIn.identifier.trim())}
          providers={
            facts.socialAccounts === "wechat"
              ? offers("wechat") && <WechatSignIn signIn={signIn} onSignedIn={onSignedIn} redirectTo={redirectTo} />
              : offers("google") && <GoogleSignIn signIn={signIn} onSignedIn={onSignedIn} />
          }
        />
      ) : (
        <CodeStep
          identifier={signIn.identifier}
          text={
            place === "email"
              ? t(signIn.isResent ? "loginPage.codeResent" : "loginPage.codeSent", { identifier: signIn.sentTo })
              : t("onboarding:desktopWelcome.login.codeSentTo", { identifier: formatCnPhone(signIn.sentTo) })
          }
          code={signIn.code}
          onCode={signIn.setCode}
          onVerify={(code) => void signIn.verifyCode(code)}
          onResend={() => void signIn.sendCode()}
          cooldown={signIn.cooldown}
          busy={signIn.work === "sending" || signIn.work === "verifying" ? signIn.work : undefined}
          fault={signIn.fault}
          submit={t("signIn.submit")}
          other={
            <StepLink onClick={signIn.changeIdentifier}>
              {t(signIn.isPhone ? "signIn.otherPhone" : "signIn.otherEmail")}
            </StepLink>
          }
        />
      )}
      {demo && signIn.sentTo === undefined && <DemoAccountHint account={demo} onFill={() => fillIn(demo)} />}
      <ConsentDialog region={region} consent={consent} />
    </Gate>
  );
}
