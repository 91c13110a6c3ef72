import { Trash2 } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import type { DeletedChat as Deleted } from "#src/stores/chat/state.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { copyTextToClipboard } from "#src/utils/clipboard.ts";
import { useComposerText } from "../composer/composer-text.ts";

type DeletedChatProps = {
  agent: { id: string; name: string };
  deleted: Deleted;
  draftKey: string | undefined;
  onGoOn: () => void;
};

/** Stands in place of a chat that was deleted elsewhere. What was written there is still in the composer. */
export function DeletedChat({ agent, deleted, draftKey, onGoOn }: DeletedChatProps) {
  const { t } = useTranslation("chat");
  const text = useComposerText(draftKey);
  const next = useWorkspaceStore(({ agents }) => agents.find(({ id }) => id === deleted.next)?.name ?? "");
  const isAgent = deleted.agentId !== undefined;
  const copy = async () => {
    if (await copyTextToClipboard(text)) notify.success(t("copied"), { id: "chat-copied" });
  };
  return (
    <EmptyState
      className="flex-1"
      role="status"
      icon={Trash2}
      title={isAgent ? t("deleted.agent", { agent: agent.name }) : t("deleted.chat")}
      description={text.trim() !== "" && t("deleted.kept")}
      action={
        <div className="flex flex-wrap justify-center gap-2">
          <Button size="sm" onClick={onGoOn}>
            {isAgent ? t("deleted.goOnWith", { agent: next }) : t("deleted.goOn")}
          </Button>
          {text.trim() !== "" && (
            <Button size="sm" variant="outline" onClick={() => void copy()}>
              {t("deleted.copy")}
            </Button>
          )}
        </div>
      }
    />
  );
}
