import { useTranslation } from "#src/i18n/auth.ts";
import { RequiredAgreementBody } from "#src/components/profile/account/agreements/required-agreement-body.tsx";
import { AgreementQuestion } from "./agreement-question.tsx";

type UncheckedTermsDialogProps = {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** Agrees and goes on with the sign-in. */
  onAgree: () => void;
};

/** Stands in the way of a sign-in until the agreements are accepted. */
export function UncheckedTermsDialog({ open, onOpenChange, onAgree }: UncheckedTermsDialogProps) {
  const { t } = useTranslation("auth");
  return (
    <AgreementQuestion
      appearance="standard"
      open={open}
      title={t("agreements.requiredTitle")}
      answers={{ agree: t("agreements.agreeAndContinue"), disagree: t("agreements.disagree") }}
      onAgree={onAgree}
      onDisagree={() => onOpenChange(false)}
    >
      <RequiredAgreementBody />
    </AgreementQuestion>
  );
}
