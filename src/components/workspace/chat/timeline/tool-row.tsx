import { memo, useId, useMemo } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import type { ToolActivity } from "#src/utils/chat/timeline/records.ts";
import { itemIdOf } from "#src/utils/chat/timeline/views/rows.ts";
import { rawToolDetail, toolDetailView } from "#src/utils/chat/timeline/views/tool-detail.ts";
import { resolveToolIconType } from "#src/utils/chat/timeline/views/tool-icon.ts";
import { toolArgsSummaryView } from "#src/utils/chat/timeline/views/tool-label.ts";
import { FoldPresence } from "../motion/fold.tsx";
import { StepIcon, StepRow } from "./step-row.tsx";
import { useTurn } from "./surroundings.ts";
import { ToolDetailPanel } from "./tool-detail.tsx";
import { ToolIcon } from "./tool-icon.tsx";
import { isDeclined, toolEnding, toolStateOf, toolTitle } from "./tool-texts.ts";
import { ToolTitle } from "./tool-title.tsx";
import { useToolDetails } from "./use-tool-details.ts";

type ToolItemRowProps = {
  item: ToolActivity;
  detailOpen: boolean;
  onToggleDetail: (itemId: string, next: boolean) => void;
  /** Inside a group. */
  nested?: boolean;
};

/** One call of a tool. */
export const ToolItemRow = memo(({ item, detailOpen, onToggleDetail, nested = false }: ToolItemRowProps) => {
  const { t } = useTranslation(["common", "chat"]);
  const { terminal, renderMedia } = useTurn();
  const foldId = useId();
  const itemId = itemIdOf(item);
  const { tool } = item;
  const state = isDeclined(tool) ? "stopped" : toolStateOf(tool.status, terminal);
  const title = toolTitle(tool, state, t);
  const ending = toolEnding(tool, title, state, t);
  const summary = toolArgsSummaryView(title, tool.displayArgs?.args_summary, tool);
  const detail = toolDetailView({ name: tool.name, ...(tool.displayResult && { display: tool.displayResult }) });
  const raw = rawToolDetail(tool, summary, detailOpen);
  const canOpen = detail !== undefined || raw !== undefined;
  return (
    <div data-timeline-item="tool" data-tool-status={state}>
      <StepRow
        expanded={detailOpen}
        onToggle={canOpen ? (next) => onToggleDetail(itemId, next) : undefined}
        failed={state === "failed"}
        controls={foldId}
      >
        <StepIcon expandable={canOpen} expanded={detailOpen} nested={nested}>
          <ToolIcon name={tool.name} className={nested ? "size-3.5" : undefined} />
        </StepIcon>
        <ToolTitle text={title} running={state === "running"} />
        {summary && <ToolArgsChip summary={summary} isCode={resolveToolIconType(tool.name) === "run-command"} />}
        {ending && (
          <span className={cn("shrink-0 text-caption", state === "stopped" && "text-tertiary")}>{ending}</span>
        )}
      </StepRow>
      {renderMedia?.(itemId)}
      {canOpen && (
        <FoldPresence id={foldId} open={detailOpen} level="detail">
          <ToolDetailPanel
            tool={tool}
            detail={detail}
            raw={raw}
            label={t("chat:activity.detailOf", { title })}
            open={detailOpen}
            nested={nested}
          />
        </FoldPresence>
      )}
    </div>
  );
});

/** A call that stands alone in its turn. */
export function SingleToolRow({ item }: { item: ToolActivity }) {
  const itemId = itemIdOf(item);
  const { open, toggle } = useToolDetails(useMemo(() => [itemId], [itemId]));
  return <ToolItemRow item={item} detailOpen={open.has(itemId)} onToggleDetail={toggle} />;
}

/** What the call was about, as far as the title doesn't say it. */
export const ToolArgsChip = ({ summary, isCode = false }: { summary: string; isCode?: boolean }) => (
  <span
    data-tool-args-chip
    title={summary}
    className={cn(
      "truncate text-tertiary",
      isCode && "font-mono text-caption",
      summary.length > 4 ? "min-w-0" : "shrink-0",
    )}
  >
    {summary}
  </span>
);
