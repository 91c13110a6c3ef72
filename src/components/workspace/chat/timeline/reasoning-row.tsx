import { Brain } from "lucide-react";
import { memo, useId, useMemo } from "react";
import { useTranslation } from "#src/i18n/chat.ts";
import type { ThinkingActivity } from "#src/utils/chat/timeline/records.ts";
import { formatDuration } from "#src/utils/chat/timeline/views/duration.ts";
import { itemIdOf } from "#src/utils/chat/timeline/views/rows.ts";
import { readableThought, thinkingSnippet } from "#src/utils/chat/timeline/views/thinking.ts";
import { useChatDisclosure } from "#src/stores/chat/view-state/disclosure.ts";
import { SoftRevealText } from "../../chat-content/markdown/soft-reveal.tsx";
import { FoldPresence } from "../motion/fold.tsx";
import { ThinkingSnippetTicker } from "../motion/thinking-ticker.tsx";
import { ScrollRegion } from "./scroll-region.tsx";
import { StepIcon, StepRow } from "./step-row.tsx";
import { useGrowingRow } from "./streaming-text.ts";
import { useTurn } from "./surroundings.ts";
import { ToolTitle } from "./tool-title.tsx";

/** What the agent thought: its newest line, or all of it. */
export const ReasoningItemRow = memo(({ activity: listed }: { activity: ThinkingActivity }) => {
  const activity = useGrowingRow(listed);
  const { t } = useTranslation("chat");
  const { terminal, scope, turnKey } = useTurn();
  const foldId = useId();
  const itemId = itemIdOf(activity);
  const { expanded, setExpanded } = useChatDisclosure(scope, turnKey, `item:${itemId}`, false);
  const { status, durationMs = 0 } = activity;
  const text = activity.text.trim();
  const runs = status === "streaming" && !terminal;
  const duration = formatDuration(durationMs);
  const title = runs
    ? t("activity.thinking")
    : status === "aborted" || status === "error"
      ? t("activity.thoughtStopped")
      : durationMs >= 500
        ? t("activity.thoughtFor", { duration })
        : t("activity.thought");
  const { key, text: line } = thinkingSnippet(text);
  return (
    <div data-timeline-item="thinking" data-thinking-status={runs ? "streaming" : status}>
      <StepRow expanded={expanded} onToggle={text ? setExpanded : undefined} controls={foldId}>
        <StepIcon expandable={text !== ""} expanded={expanded}>
          <Brain />
        </StepIcon>
        <ToolTitle text={title} running={runs} />
        {line && !expanded && (
          <ThinkingSnippetTicker
            className="text-tertiary"
            snippet={line}
            contentKey={key}
            sourceText={text}
            softReveal={{ scope: itemId, active: runs }}
          />
        )}
      </StepRow>
      {text && (
        <FoldPresence id={foldId} open={expanded} level="detail">
          <Thought text={text} itemId={itemId} runs={runs} open={expanded} label={title} />
        </FoldPresence>
      )}
    </div>
  );
});

type ThoughtProps = { text: string; itemId: string; runs: boolean; open: boolean; label: string };

function Thought({ text, itemId, runs, open, label }: ThoughtProps) {
  const words = useMemo(() => readableThought(text), [text]);
  return (
    <ScrollRegion label={label} open={open} className="mb-2 ml-6.5 max-w-140">
      <p className="chat-soft-reveal-thinking text-footnote wrap-anywhere whitespace-pre-wrap text-tertiary">
        <SoftRevealText text={words} scope={itemId} structure="" active={runs && open} />
      </p>
    </ScrollRegion>
  );
}
