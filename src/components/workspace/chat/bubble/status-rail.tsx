import { Mark } from "#src/components/ui/mark.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/stores/chat/timeline/records.ts";

type StatusRailProps = { conversationId: string; last: Message | undefined };

/** Says that the agent is at it, until its answer shows that. */
export function StatusRail({ conversationId, last }: StatusRailProps) {
  const { t } = useTranslation("chat");
  const isRunning = useChatStore(({ turnIdBySession }) => turnIdBySession.has(conversationId));
  if (!isRunning || last?.role !== "user") return null;
  return (
    <p className="motion-fade flex h-9.5 items-center gap-2.5 px-(--column-inset) text-small font-medium text-secondary">
      <Mark state="working" size={15} /> {t("bubble.working")}
    </p>
  );
}
