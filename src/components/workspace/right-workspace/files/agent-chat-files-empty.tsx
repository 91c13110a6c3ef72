import { FolderOpen, Search } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { useTranslation } from "#src/i18n/chat.ts";

type AgentChatFilesEmptyProps = { filtered: boolean; onClearFilters?: (() => void) | undefined };

export function AgentChatFilesEmpty({ filtered, onClearFilters }: AgentChatFilesEmptyProps) {
  const { t } = useTranslation("chat");
  if (!filtered)
    return (
      <EmptyState
        icon={FolderOpen}
        title={t("filesEmpty.noOutput")}
        description={t("filesEmpty.noOutputHint")}
        className="flex-1"
      />
    );
  return (
    <EmptyState
      icon={Search}
      title={t("filesEmpty.noMatch")}
      action={
        onClearFilters && (
          <Button variant="link" size="sm" onClick={onClearFilters}>
            {t("filesEmpty.clearFilter")}
          </Button>
        )
      }
      className="flex-1"
    />
  );
}
