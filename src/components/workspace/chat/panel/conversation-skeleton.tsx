import { type CSSProperties, useEffect, useState } from "react";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/index.ts";

/** When the shape that stands now began to wait. */
let since: number | undefined;

/**
 * The wait for a conversation goes on in another place once the code for messages is there. A shape that began anew there
 * would vanish for a moment.
 */
function useWaited(): number {
  const [waited] = useState(() => (since === undefined ? 0 : performance.now() - since));
  useEffect(() => {
    since = performance.now() - waited;
    return () => {
      since = undefined;
    };
  }, [waited]);
  return waited;
}

/** The shape of a conversation that is being loaded. */
export function ChatConversationSkeleton() {
  const { t } = useTranslation("chat");
  const waited = useWaited();
  return (
    <div
      role="status"
      aria-label={t("panel.loadingSession")}
      className="min-h-0 flex-1 overflow-hidden px-6 pt-8"
      style={{ "--waited": `${waited}ms` } as CSSProperties}
    >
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
