import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/index.ts";

/** The shape of a conversation that is being loaded. */
export function ChatConversationSkeleton() {
  const { t } = useTranslation("chat");
  return (
    <div role="status" aria-label={t("panel.loadingSession")} className="min-h-0 flex-1 overflow-hidden px-6 pt-8">
      <div className="mx-auto grid max-w-(--column) gap-5 px-(--column-inset)">
        <Skeleton className="h-4 w-3/5" />
        <Skeleton className="h-4 w-2/5" />
        <Skeleton className="-mr-4 h-11 w-1/2 justify-self-end rounded-bubble" />
        <Skeleton className="h-4 w-4/5" />
        <Skeleton className="h-4 w-1/2" />
      </div>
    </div>
  );
}
