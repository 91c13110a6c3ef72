import { ChevronLeft, FolderOpen, Settings2, SquarePen } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";

type MobileHeaderProps = {
  title: ReactNode;
  onBack?: () => void;
  /** Stands in place of the way back. */
  leading?: ReactNode;
  actions?: ReactNode;
  className?: string;
};

/** The bar of a page in a narrow window. Its title keeps to the middle as long as the actions leave room for that. */
export function MobileHeader({ title, onBack, leading, actions, className }: MobileHeaderProps) {
  const { t } = useTranslation();
  const back = onBack && (
    <Button variant="ghost" size="icon" aria-label={t("back")} onClick={onBack}>
      <ChevronLeft className="size-5" strokeWidth={1.75} />
    </Button>
  );
  return (
    <header
      className={cn(
        "grid h-14 shrink-0 grid-cols-[minmax(max-content,1fr)_minmax(0,auto)_minmax(max-content,1fr)] items-center gap-1 border-b border-line px-2",
        className,
      )}
    >
      <div className="flex items-center">{leading ?? back}</div>
      <h1 dir="auto" className="truncate text-title font-semibold">
        {title}
      </h1>
      <div className="flex items-center justify-end gap-1">{actions}</div>
    </header>
  );
}

type MobileChatHeaderProps = {
  agent: { id: string; name: string };
  conversationId: string | null;
  onBack: () => void;
  onNewSession: () => void;
  onOpenOutputs: (() => void) | undefined;
};

export function MobileChatHeader(props: MobileChatHeaderProps) {
  const { agent, conversationId, onBack, onNewSession, onOpenOutputs } = props;
  const { t } = useTranslation("chat");
  // In a chat that has begun, the agent is there.
  const isWarmingUp = useChatStore(
    ({ agentWarmingUpByAgent }) => conversationId === null && agentWarmingUpByAgent[agent.id] === true,
  );
  return (
    <MobileHeader
      title={
        <>
          {agent.name}
          {/* Most are ready at once. */}
          {isWarmingUp && (
            <span className="motion-wait text-footnote font-normal text-warning"> · {t("header.startingDot")}</span>
          )}
        </>
      }
      onBack={onBack}
      actions={
        <>
          <Button variant="ghost" size="icon" aria-label={t("header.newSessionTip")} onClick={onNewSession}>
            <SquarePen className="size-4.5" strokeWidth={1.75} />
          </Button>
          <Button variant="ghost" size="icon" aria-label={t("filesHeader.deliverable")} onClick={onOpenOutputs}>
            <FolderOpen className="size-4.5" strokeWidth={1.75} />
          </Button>
          <Button
            variant="ghost"
            size="icon"
            aria-label={t("header.agentSettings", { agent: agent.name })}
            onClick={() => useWorkspaceStore.getState().openAgentConfigModal()}
          >
            <Settings2 className="size-4.5" strokeWidth={1.75} />
          </Button>
        </>
      }
    />
  );
}
