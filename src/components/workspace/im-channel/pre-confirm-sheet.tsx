import { Button } from "#src/components/ui/button.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { useTranslation } from "#src/i18n/imChannel.ts";
import type { PlatformConfig } from "#src/utils/im-channel/platforms.ts";
import { platformDisplayName } from "#src/utils/im-channel/presentation.ts";
import { PlatformIcon } from "./platform-icon.tsx";

type PreConfirmSheetProps = { platform: PlatformConfig; onCancel: () => void; onAccept: () => void };

/** What has to be accepted before an agent is let onto a messenger. No way around it leads to the set-up. */
export function IMChannelPreConfirmSheet({ platform, onCancel, onAccept }: PreConfirmSheetProps) {
  const { t } = useTranslation(["imChannel", "common"]);
  const isRisk = platform.preConfirm === "whatsapp-risk";
  const kind = isRisk ? "whatsapp" : "wechat";
  return (
    <Modal
      open
      onClose={onCancel}
      width="max-w-100"
      title={
        <span className="flex items-center gap-2.5">
          <PlatformIcon kind={platform.id} size={20} className="text-secondary" />
          {t("wizard.header", { platform: platformDisplayName(platform) })}
        </span>
      }
      footer={
        <div className="grid w-full grid-cols-2 gap-2">
          <Button variant="outline" onClick={onCancel}>
            {t("common:cancel")}
          </Button>
          <Button onClick={onAccept}>{t(isRisk ? "notice.understandContinue" : "notice.agreeContinue")}</Button>
        </div>
      }
    >
      <p className="mt-2 font-medium text-primary">{t(`notice.${kind}.lead`)}</p>
      <p className="mt-2">{t(`notice.${kind}.text`)}</p>
      {!isRisk && <p className="mt-2">{t("notice.wechat.risk")}</p>}
    </Modal>
  );
}
