import { memo, useCallback, useEffect, useRef, useState } from "react";
import { Virtualizer, type VirtualizerHandle } from "virtua";
import { useMarkedRows } from "#src/hooks/use-marked-rows.tsx";
import { type t, useTranslation } from "#src/i18n/chat.ts";
import type { ToolRecord } from "#src/utils/chat/timeline/records.ts";
import { rawToolDetail } from "#src/utils/chat/timeline/views/tool-detail.ts";
import { isSaidBySummary, toolArgsSummaryView } from "#src/utils/chat/timeline/views/tool-label.ts";
import { stripMarkdownTablePipes } from "#src/utils/chat-text/markdown-tables.ts";
import type { TranscriptStep } from "#src/utils/chat-text/transcript.ts";
import { BackToEnd } from "../../motion/back-to-end.tsx";
import { ToolDetailPanel } from "../../timeline/tool-detail.tsx";
import { ToolIcon } from "../../timeline/tool-icon.tsx";
import { toolTitle } from "../../timeline/tool-texts.ts";
import type { TranscriptRow } from "./transcript-rows.ts";

/** Nearer than this to the end counts as being there. */
const NEAR = 32;
/** Room around the first and the last line. */
const ABOVE = 8;
const BELOW = 16;
const AT_END = { align: "end", offset: BELOW } as const;
/** The list corrects its way to the end for so long, while it measures new lines. */
const CORRECTING_MS = 1000;

type AgentTaskStepsProps = {
  rows: readonly TranscriptRow[];
  /** More may come; whoever is at the end stays there. */
  isGrowing: boolean;
  label: string;
};

/** All that a sub-agent said and did. Only what is in sight is drawn, however long it is. */
export function AgentTaskSteps({ rows, isGrowing, label }: AgentTaskStepsProps) {
  const { t } = useTranslation(["common", "chat"]);
  const scroller = useRef<HTMLDivElement>(null);
  const list = useRef<VirtualizerHandle>(null);
  const marked = useMarkedRows(scroller, rows.length);
  const follows = useRef(isGrowing);
  const lastTop = useRef(0);
  const movedAt = useRef(-Infinity);
  const [isAway, setAway] = useState(false);
  const [open, setOpen] = useState<ReadonlySet<number>>(new Set());
  const toggle = useCallback((id: number, next: boolean) => {
    setOpen((before) => {
      const after = new Set(before);
      if (next) after.add(id);
      else after.delete(id);
      return after;
    });
  }, []);

  const last = rows.length - 1;
  const followTo = useCallback((end: number) => {
    follows.current = true;
    movedAt.current = performance.now();
    list.current?.scrollToIndex(end, AT_END);
  }, []);
  useEffect(() => {
    if (follows.current) followTo(last);
  }, [last, followTo]);
  const onScroll = () => {
    const { scrollTop, scrollHeight, clientHeight } = scroller.current!;
    const isAtEnd = scrollHeight - scrollTop - clientHeight < NEAR;
    // The list itself moves only forwards.
    if (isAtEnd) follows.current = true;
    else if (scrollTop < lastTop.current) {
      // A correction that is still to come would take the user back to the end.
      if (follows.current && performance.now() - movedAt.current < CORRECTING_MS) list.current?.scrollTo(scrollTop);
      follows.current = false;
    }
    lastTop.current = scrollTop;
    setAway(!isAtEnd && !follows.current);
  };
  return (
    <div className="relative flex min-h-0 flex-col">
      <div
        ref={scroller}
        // No log: that would read out each step as it comes, and again whatever one scrolls to.
        role="region"
        aria-label={label}
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- who scrolls by keyboard has to get there first
        tabIndex={0}
        data-task-transcript=""
        className="scroll-body [overflow-anchor:none]"
        style={{ paddingBlock: `${ABOVE}px ${BELOW}px` }}
        onScroll={onScroll}
      >
        <Virtualizer ref={list} data={rows} itemSize={28} startMargin={ABOVE} {...marked}>
          {(row) =>
            "said" in row ? (
              <Said key={row.id} text={row.said} />
            ) : (
              <StepItem
                key={row.id}
                id={row.id}
                step={row.step}
                open={open.has(row.id)}
                onToggle={toggle}
                translate={t}
              />
            )
          }
        </Virtualizer>
      </div>
      <BackToEnd isShown={isAway} onClick={() => followTo(last)} />
    </div>
  );
}

const Said = memo(({ text }: { text: string }) => (
  <p className="max-w-155 pt-3 pb-2 text-small wrap-anywhere whitespace-pre-wrap text-primary">
    {stripMarkdownTablePipes(text)}
  </p>
));

type StepItemProps = {
  id: number;
  step: TranscriptStep;
  open: boolean;
  onToggle: (id: number, next: boolean) => void;
  translate: typeof t;
};

/** Hundreds of these pass by in a second, so a closed one is little more than its words. */
const StepItem = memo(({ id, step, open, onToggle, translate }: StepItemProps) => {
  const { tool: name, args, preview } = step;
  const tool: ToolRecord = { name, args, status: "success" };
  const title = toolTitle(tool, "done", translate);
  const shown = toolArgsSummaryView(title, preview, tool);
  const canOpen = args !== "" && !isSaidBySummary(shown, args);
  const raw = open ? rawToolDetail(tool, shown) : undefined;
  return (
    <>
      <button
        type="button"
        aria-expanded={canOpen ? open : undefined}
        disabled={!canOpen}
        className="flex h-7 w-full items-center gap-2.5 overflow-hidden rounded-chip text-left text-footnote whitespace-nowrap text-secondary enabled:cursor-pointer enabled:hover:text-primary"
        onClick={() => onToggle(id, !open)}
      >
        <ToolIcon name={name} className="shrink-0 text-rest" />
        {title}
        {shown && <span className="truncate text-tertiary">{shown}</span>}
      </button>
      {raw && (
        <ToolDetailPanel
          tool={tool}
          detail={undefined}
          raw={raw}
          label={translate("chat:activity.detailOf", { title })}
          open
        />
      )}
    </>
  );
});
