import { useTranslation } from "#src/i18n/index.ts";
import { RequiredAgreementBody } from "#src/components/profile/account/agreements/required-agreement-body.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { Modal } from "#src/components/ui/modal.tsx";

type UncheckedTermsDialogProps = {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** Agrees and goes on with the sign-in. */
  onAgree: () => void;
};

/** Stands in the way of a sign-in until the agreements are accepted. */
export function UncheckedTermsDialog({ open, onOpenChange, onAgree }: UncheckedTermsDialogProps) {
  const { t } = useTranslation("auth");
  const disagree = () => onOpenChange(false);
  return (
    <Modal
      appearance="standard"
      open={open}
      onClose={disagree}
      title={t("agreements.requiredTitle")}
      closable={false}
      maskClosable={false}
      keyboard={false}
      footer={
        <>
          <Button variant="outline" size="dialog" onClick={disagree}>
            {t("agreements.disagree")}
          </Button>
          {/* oxlint-disable-next-line jsx-a11y/no-autofocus -- the answer lies behind many links */}
          <Button autoFocus size="dialog" onClick={onAgree}>
            {t("agreements.agreeAndContinue")}
          </Button>
        </>
      }
    >
      <RequiredAgreementBody />
    </Modal>
  );
}
