import { Info } from "lucide-react";
import { useState } from "react";
import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/content.ts";

type PhotoMapConsentDialogProps = {
  open: boolean;
  /** Rejects when the map wasn't allowed. */
  onAgree: () => Promise<unknown>;
  onDecline: () => void;
};

/** Outside maps are asked for only after this. */
export function PhotoMapConsentDialog({ open, onAgree, onDecline }: PhotoMapConsentDialogProps) {
  const { t } = useTranslation("content");
  const [isBusy, setBusy] = useState(false);
  const agree = async () => {
    setBusy(true);
    try {
      await onAgree();
    } catch (error) {
      console.warn("[photo-map] enabling the map failed:", error);
      notify.error(t("photoAlbum.errors.enableMapFailed"));
    }
    setBusy(false);
  };
  const decline = () => {
    if (!isBusy) onDecline();
  };
  return (
    <Modal
      open={open}
      title={t("photoAlbum.map.consent.title")}
      width="max-w-110"
      onClose={decline}
      footer={
        <div className="flex justify-end gap-2">
          <Button variant="outline" size="dialog" disabled={isBusy} onClick={decline}>
            {t("photoAlbum.map.consent.notNow")}
          </Button>
          <AgreeButton size="dialog" busy={isBusy} disabled={isBusy} onClick={() => void agree()}>
            {t("photoAlbum.map.consent.agree")}
          </AgreeButton>
        </div>
      }
    >
      <p className="flex gap-3 text-small text-secondary">
        <Info aria-hidden className="mt-0.5 size-4 shrink-0 text-rest" />
        {t("photoAlbum.map.consent.description")}
      </p>
    </Modal>
  );
}
