import { useRef } from "react";
import { Check, CircleAlert, FoldVertical } from "lucide-react";
import { useTranslation } from "#src/i18n/chat.ts";
import type { CompactionActivity } from "#src/utils/chat/timeline/records.ts";
import { useInSight } from "../motion/use-in-sight.ts";
import { AnimatedEllipsis } from "#src/components/ui/animated-ellipsis.tsx";

const titles = { running: "compacting", error: "compactFailed", done: "compacted" } as const;

/** The agent sums up what was said, because the conversation has outgrown its memory. */
export function ContextCompactionCard({ status, message }: Pick<CompactionActivity, "status" | "message">) {
  const { t } = useTranslation("chat");
  const card = useRef<HTMLDivElement>(null);
  const moves = useInSight(card, status === "running");
  return (
    <div ref={card} data-context-compaction-card className="flex gap-2.5 py-1 text-footnote text-secondary">
      <FoldVertical aria-hidden className="mt-0.5 size-4 shrink-0 text-rest" />
      <div className="min-w-0">
        <p className="flex items-center gap-1.5">
          <span>
            {t(`activity.${titles[status]}`)}
            {status === "running" && (moves ? <AnimatedEllipsis /> : "…")}
          </span>
          {status === "error" && <CircleAlert aria-hidden className="size-3.5 text-warning" />}
          {status === "done" && <Check aria-hidden className="size-3.5 text-rest" />}
        </p>
        <p className="text-caption text-tertiary">{message || t("activity.historyKept")}</p>
      </div>
    </div>
  );
}
