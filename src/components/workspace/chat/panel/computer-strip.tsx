import { Monitor } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/computer.ts";
import { stopComputerTask, useBrowserHostStore } from "#src/stores/pc-node/index.ts";
import { BEHIND_COMPOSER } from "../behind-composer.ts";

/** What the conversation's agent does on this computer just now, with the way to end it. */
export function ComputerStrip({ conversationId }: { conversationId: string }) {
  const { t } = useTranslation("computer");
  const task = useBrowserHostStore(({ task }) => (task?.session_id === conversationId ? task : null));
  if (!task) return null;
  const isAsked = task.state === "awaiting_approval";
  return (
    <div
      className={cn(BEHIND_COMPOSER, "flex items-center gap-2 pr-2 pl-4 text-footnote text-secondary")}
      data-computer-task={task.state}
    >
      <Monitor className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
      <span role="status" className="shrink-0">
        {t(isAsked ? "task.asks" : `task.${task.kind}`)}
      </span>
      <span className="min-w-0 flex-1 truncate font-mono text-caption text-tertiary">{task.line}</span>
      <Button variant="ghost" size="sm" onClick={stopComputerTask}>
        {t("task.stop")}
      </Button>
    </div>
  );
}
