import { Modal } from "#src/components/ui/modal.tsx";
import { useTranslation } from "#src/i18n/transfer.ts";
import { useTaskCenterStore } from "#src/stores/task-center/index.ts";
import { PanelTransferList } from "./transfer-list.tsx";

/** The task center. It lists what moves between this computer and the device, and what the device does by itself. */
export function TaskCenterModal() {
  const { t } = useTranslation("transfer");
  const { modalOpen, modalSession, closeTaskCenterModal } = useTaskCenterStore();
  return (
    <Modal
      open={modalOpen}
      onClose={closeTaskCenterModal}
      title={t("title")}
      appearance="legacy"
      width="max-w-295"
      className="h-[min(48rem,100%)] max-h-full"
      headerClassName="pb-3"
      bodyClassName="overflow-hidden"
    >
      <PanelTransferList key={modalSession} />
    </Modal>
  );
}
