import { Modal } from "#src/components/ui/modal.tsx";
import { useTranslation } from "#src/i18n/privacy.ts";
import { RequiredAgreementBody } from "./required-agreement-body.tsx";

/** All documents of the service, each a press away. */
export function AgreementListModal({ open, onClose }: { open: boolean; onClose: () => void }) {
  const { t } = useTranslation("privacy");
  return (
    <Modal open={open} onClose={onClose} title={t("agreements.title")}>
      <RequiredAgreementBody />
    </Modal>
  );
}
