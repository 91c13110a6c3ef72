import { useCallback, useId, useLayoutEffect, useMemo, useRef } from "react";
import { useTranslation } from "#src/i18n/chat.ts";
import type { ToolActivity } from "#src/utils/chat/timeline/records.ts";
import { countFailed, type ToolGroup, toolGroupHeadingView } from "#src/utils/chat/timeline/views/tool-groups.ts";
import { resolveToolIconType } from "#src/utils/chat/timeline/views/tool-icon.ts";
import { toolArgsSummaryView } from "#src/utils/chat/timeline/views/tool-label.ts";
import { useChatToolGroupDisclosure } from "#src/stores/chat/view-state/disclosure.ts";
import { FoldPresence } from "../motion/fold.tsx";
import { holdInPlace } from "../motion/scroll-anchoring.ts";
import { StepIcon, StepRow } from "./step-row.tsx";
import { useTurn } from "./surroundings.ts";
import { ToolGroupWindow } from "./tool-group-window.tsx";
import { ToolIcon } from "./tool-icon.tsx";
import { ToolArgsChip, ToolItemRow } from "./tool-row.tsx";
import { groupHeadingText } from "./tool-texts.ts";
import { ToolTitle } from "./tool-title.tsx";
import { useToolDetails } from "./use-tool-details.ts";

/** A longer group scrolls in a window of its own. */
const MOST_ROWS = 10;

type ToolGroupRowProps = { group: ToolGroup; activities: ReadonlyMap<string, unknown> };

/** Calls of one source in one line, and below it each of them. */
export function ToolGroupRow({ group, activities }: ToolGroupRowProps) {
  const { t } = useTranslation(["common", "chat"]);
  const { terminal, scope, turnKey } = useTurn();
  const foldId = useId();
  const names = JSON.stringify(group.items.map(({ itemId }) => itemId));
  const itemIds = useMemo(() => JSON.parse(names) as string[], [names]);
  const details = useToolDetails(itemIds);
  const { expanded, setExpanded } = useChatToolGroupDisclosure(scope, turnKey, itemIds, details.open.size > 0);

  const heading = toolGroupHeadingView(group, resolveToolIconType, terminal);
  const { running, toolType = "other-tool", sourceLabel } = heading;
  const title = groupHeadingText(heading, t);
  const failed = countFailed(group.items);
  const newest = activities.get(itemIds.at(-1) ?? "") as ToolActivity | undefined;
  const doing = running && newest && toolArgsSummaryView(title, newest.tool.displayArgs?.args_summary, newest.tool);
  const summary = doing || (heading.toolType && sourceLabel);

  const list = useRef<HTMLDivElement>(null);
  const restore = useRef<(() => void) | undefined>(undefined);
  useLayoutEffect(() => {
    restore.current?.();
    restore.current = undefined;
  });
  const isLong = itemIds.length > MOST_ROWS;
  const { toggle } = details;
  const toggleDetail = useCallback(
    (itemId: string, next: boolean) => {
      // With a detail open the window takes all the room that it needs; the row under the pointer stays where it is.
      const row = list.current?.querySelector(`[data-tool-window-item="${CSS.escape(itemId)}"]`);
      if (row && isLong) restore.current = holdInPlace(row);
      toggle(itemId, next);
    },
    [toggle, isLong],
  );

  return (
    <div data-timeline-tool-group data-timeline-item="tool-group">
      <StepRow expanded={expanded} onToggle={setExpanded} controls={foldId}>
        <StepIcon expandable expanded={expanded}>
          <ToolIcon type={toolType} />
        </StepIcon>
        <ToolTitle text={title} running={running} />
        {summary && <ToolArgsChip summary={summary} />}
        {failed > 0 && (
          <span className="shrink-0 text-caption text-error">
            {t("chat:activity.toolGroupFailed", { count: failed })}
          </span>
        )}
      </StepRow>
      <FoldPresence id={foldId} open={expanded} level="group">
        <div ref={list} data-timeline-tool-group-children className="ml-6.5">
          <ToolGroupWindow
            itemIds={itemIds}
            capped={isLong && details.open.size === 0}
            grows={running}
            renderItem={(itemId) => (
              <ToolItemRow
                item={activities.get(itemId) as ToolActivity}
                detailOpen={details.open.has(itemId)}
                onToggleDetail={toggleDetail}
                nested
              />
            )}
          />
        </div>
      </FoldPresence>
    </div>
  );
}
