import { ShieldCheck } from "lucide-react";
import { Trans, useTranslation } from "#src/i18n/index.ts";
import { AgreementInlineLink } from "#src/components/profile/account/agreements/agreement-inline-link.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { Modal } from "#src/components/ui/modal.tsx";

type PrivacyPopupProps = { open: boolean; onAccept: () => void; onDecline: () => void };

/** Says how personal information is used, before any is sent. */
export function PrivacyPopup({ open, onAccept, onDecline }: PrivacyPopupProps) {
  const { t } = useTranslation("auth");
  return (
    <Modal
      open={open}
      onClose={onDecline}
      title={
        <span className="flex items-center gap-2.5">
          <ShieldCheck aria-hidden className="size-5 text-accent" />
          {t("privacy.welcomeTitle")}
        </span>
      }
      closable={false}
      maskClosable={false}
      keyboard={false}
      footer={
        <>
          <Button variant="outline" size="dialog" onClick={onDecline}>
            {t("privacy.disagree")}
          </Button>
          {/* oxlint-disable-next-line jsx-a11y/no-autofocus -- the answer lies behind many links */}
          <Button autoFocus size="dialog" onClick={onAccept}>
            {t("privacy.agree")}
          </Button>
        </>
      }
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
        <p>{t("privacy.bullet1")}</p>
        <p>{t("privacy.bullet2")}</p>
        <p>{t("privacy.bullet3")}</p>
      </div>
    </Modal>
  );
}
