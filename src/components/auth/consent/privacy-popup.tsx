import { ShieldCheck } from "lucide-react";
import { useTranslation } from "#src/i18n/auth.ts";
import { Trans } from "#src/i18n/trans.ts";
import { AgreementInlineLink } from "#src/components/profile/account/agreements/agreement-inline-link.tsx";
import { AgreementQuestion } from "./agreement-question.tsx";

type PrivacyPopupProps = { open: boolean; onAccept: () => void; onDecline: () => void };

/** Says how personal information is used, before any is sent. */
export function PrivacyPopup({ open, onAccept, onDecline }: PrivacyPopupProps) {
  const { t } = useTranslation("auth");
  return (
    <AgreementQuestion
      open={open}
      title={
        <span className="flex items-center gap-2.5">
          <ShieldCheck aria-hidden className="size-5 text-accent" />
          {t("privacy.welcomeTitle")}
        </span>
      }
      answers={{ agree: t("privacy.agree"), disagree: t("privacy.disagree") }}
      onAgree={onAccept}
      onDisagree={onDecline}
    >
      <div className="grid gap-3">
        <p>
          <Trans
            ns="auth"
            i18nKey="privacy.intro"
            components={{
              privacy: <AgreementInlineLink kind="privacy-policy" />,
              terms: <AgreementInlineLink kind="terms-of-service" />,
            }}
          />
        </p>
        <ul className="flex list-[square] flex-col gap-1.5 pl-4 marker:text-rest">
          <li>{t("privacy.bullet1")}</li>
          <li>{t("privacy.bullet2")}</li>
          <li>{t("privacy.bullet3")}</li>
        </ul>
      </div>
    </AgreementQuestion>
  );
}
