import { Modal } from "#src/components/ui/modal.tsx";
import { useTranslation } from "#src/i18n/agent.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { AgentConfigModalBody } from "./agent-config-modal-body.tsx";
import { UnsavedContext } from "./frame/unsaved.ts";
import { useLeaveGuard } from "./frame/use-leave-guard.tsx";

/** The settings of an agent: who it is, what it knows, and what it may use. */
export function AgentConfigModal() {
  const { t } = useTranslation("agent");
  const open = useWorkspaceStore((state) => state.agentConfigModalOpen);
  const close = useWorkspaceStore((state) => state.closeAgentConfigModal);
  const { attempt, register, discarded, dialog, noteField } = useLeaveGuard();
  return (
    <Modal
      open={open}
      onClose={() => attempt(close)}
      closable={false}
      containDropdowns
      ariaLabel={t("window")}
      appearance="legacy"
      width="max-w-none"
      overlayClassName="p-0"
      className="h-full max-h-none rounded-none bg-canvas md:h-[min(842px,100vh-64px)] md:w-[min(1200px,100vw-96px)] md:rounded-settings"
      bodyClassName="overflow-hidden"
    >
      <div className="h-full" onFocus={noteField}>
        <UnsavedContext value={register}>
          <AgentConfigModalBody onClose={close} attempt={attempt} edition={discarded} />
        </UnsavedContext>
      </div>
      {dialog}
    </Modal>
  );
}
