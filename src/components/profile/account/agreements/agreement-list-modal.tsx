import { Modal } from "#src/components/ui/modal.tsx";
import { useTranslation } from "#src/i18n/privacy.ts";
import { AgreementInlineLink } from "./agreement-inline-link.tsx";
import { AGREEMENT_KINDS } from "./agreements.ts";

/** All documents of the service, each a press away. */
export function AgreementListModal({ open, onClose }: { open: boolean; onClose: () => void }) {
  const { t } = useTranslation("privacy");
  return (
    <Modal open={open} onClose={onClose} title={t("agreements.title")}>
      <ul className="grid gap-2 text-small">
        {AGREEMENT_KINDS.map((kind) => (
          <li key={kind}>
            <AgreementInlineLink kind={kind}>{t(`agreements.${kind}`)}</AgreementInlineLink>
          </li>
        ))}
      </ul>
    </Modal>
  );
}
