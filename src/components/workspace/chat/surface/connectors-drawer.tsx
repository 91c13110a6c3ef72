import { X } from "lucide-react";
import { useId } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { PersistentDrawer } from "#src/components/ui/persistent-drawer.tsx";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/chat.ts";

const ConnectorsSheet = laterComponent(
  async () => (await import("#src/components/workspace/connectors/connectors-sheet.tsx")).ConnectorsSheet,
);

type ConnectorsDrawerProps = { open: boolean; agentId: string; conversationId: string | null; onClose: () => void };

/** The connectors of a chat, where nothing can stand beside it. */
export function ConnectorsDrawer({ open, onClose, ...chat }: ConnectorsDrawerProps) {
  const { t } = useTranslation(["chat", "common"]);
  return (
    <PersistentDrawer
      open={open}
      onOpenChange={(next) => !next && onClose()}
      label={t("capabilities.connectors.title")}
      focusScopeId={useId()}
    >
      <header className="flex items-center justify-between gap-2 pt-3 pr-3 pl-4">
        <h2 className="text-title font-semibold">{t("capabilities.connectors.title")}</h2>
        <Button variant="ghost" size="icon-sm" aria-label={t("common:close")} onClick={onClose}>
          <X aria-hidden className="size-4" strokeWidth={1.75} />
        </Button>
      </header>
      {open && <ConnectorsSheet {...chat} />}
    </PersistentDrawer>
  );
}
