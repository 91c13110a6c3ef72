import { Button } from "#src/components/ui/button.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { useTranslation } from "#src/i18n/memory.ts";
import { hasRequiredMemoryPermission, PermissionRows } from "./permission-rows.tsx";
import type { DeviceMemoryEnable } from "./use-device-memory-enable.ts";

/** Leads to the system's settings when the memory can't begin without them. */
export function DeviceMemorySetupDialog({ memory }: { memory: DeviceMemoryEnable }) {
  const { t } = useTranslation("memory");
  const { snapshot, setupOpen, setSetupOpen, confirmEnable } = memory;
  return (
    <Modal
      open={setupOpen}
      title={t("permissions.title")}
      footer={
        <Button disabled={!snapshot || !hasRequiredMemoryPermission(snapshot)} onClick={() => void confirmEnable()}>
          {t("intro.enable")}
        </Button>
      }
      onClose={() => setSetupOpen(false)}
    >
      {snapshot && <PermissionRows snapshot={snapshot} />}
    </Modal>
  );
}
