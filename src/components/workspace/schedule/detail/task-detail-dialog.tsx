import { Modal } from "#src/components/ui/modal.tsx";
import type { OrvellJob } from "#src/utils/schedule/job.ts";
import { TaskDetailPage } from "./task-detail-page.tsx";

type TaskDetailDialogProps = {
  open: boolean;
  job: OrvellJob | undefined;
  isBusy: boolean;
  onClose: () => void;
  actions: Parameters<typeof TaskDetailPage>[0]["actions"];
};

/** One task over the page, where there is no room beside it. It stays as long as something is done with the task. */
export function TaskDetailDialog({ open, job, isBusy, onClose, actions }: TaskDetailDialogProps) {
  if (!job) return null;
  const close = () => {
    if (!isBusy) onClose();
  };
  return (
    <Modal
      appearance="standard"
      open={open}
      onClose={close}
      keyboard={!isBusy}
      maskClosable={!isBusy}
      closable={false}
      ariaLabel={job.name}
      width="max-w-[602px]"
      className="h-155"
      bodyClassName="flex flex-col p-0"
    >
      <TaskDetailPage
        job={job}
        isLoading={false}
        isBeside
        isBusy={isBusy}
        runLocator={undefined}
        onBack={close}
        onDiscuss={undefined}
        actions={actions}
      />
    </Modal>
  );
}
