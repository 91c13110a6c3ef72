import { useId } from "react";
import { PersistentDrawer } from "#src/components/ui/persistent-drawer.tsx";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/chat.ts";

const ConnectorsSheet = laterComponent(
  async () => (await import("#src/components/workspace/connectors/connectors-sheet.tsx")).ConnectorsSheet,
);

type ConnectorsDrawerProps = { open: boolean; agentId: string; conversationId: string | null; onClose: () => void };

/** The connectors of a chat, where nothing can stand beside it. */
export function ConnectorsDrawer({ open, onClose, ...chat }: ConnectorsDrawerProps) {
  const { t } = useTranslation("chat");
  return (
    <PersistentDrawer
      open={open}
      onOpenChange={(next) => !next && onClose()}
      label={t("capabilities.connectors.title")}
      focusScopeId={useId()}
    >
      {open && <ConnectorsSheet {...chat} />}
    </PersistentDrawer>
  );
}
