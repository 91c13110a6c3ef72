import { Bookmark, Brain } from "lucide-react";
import { type ReactNode, useId, useState } from "react";
import { useTranslation } from "#src/i18n/chat.ts";
import { FoldPresence } from "../../motion/fold.tsx";
import { StepIcon, StepRow } from "../../timeline/step-row.tsx";
import { memoryItemsOf, type MemoryItem } from "../payload.ts";
import type { AttachmentRendererProps } from "../renderer.ts";

type Row = Pick<AttachmentRendererProps, "attachment">;

/** What the agent remembered while it answered. */
export function MemoryCitationsRow({ attachment }: Row) {
  const { t } = useTranslation("chat");
  const items = memoryItemsOf(attachment);
  const names: Record<string, string> = {
    "MEMORY.md": t("attachment.memoryCitations.sourceAgent"),
    "USER.md": t("attachment.memoryCitations.sourceUser"),
  };
  return (
    <MemoryRow
      icon={<Brain />}
      summary={t("attachment.memoryCitations.summary", { count: items.length })}
      items={items}
      names={names}
    />
  );
}

/** What the agent will remember from now on. */
export function MemorySavedRow({ attachment }: Row) {
  const { t } = useTranslation("chat");
  const items = memoryItemsOf(attachment);
  const names: Record<string, string> = {
    memory: t("attachment.memorySaved.targetAgent"),
    user: t("attachment.memorySaved.targetUser"),
  };
  return (
    <MemoryRow
      icon={<Bookmark />}
      summary={t("attachment.memorySaved.summary", { count: items.length })}
      items={items}
      names={names}
    />
  );
}

type MemoryRowProps = {
  icon: ReactNode;
  summary: string;
  items: readonly MemoryItem[];
  /** Words for the places that everybody has; others are shown as they are called. */
  names: Readonly<Record<string, string>>;
};

function MemoryRow({ icon, summary, items, names }: MemoryRowProps) {
  const foldId = useId();
  const [isOpen, setOpen] = useState(false);
  if (items.length === 0) return null;
  return (
    <div data-memory-row="" className="px-(--column-inset)">
      <StepRow expanded={isOpen} onToggle={setOpen} controls={foldId} className="w-auto">
        <StepIcon expandable expanded={isOpen}>
          {icon}
        </StepIcon>
        <span className="truncate">{summary}</span>
      </StepRow>
      <FoldPresence id={foldId} open={isOpen} level="detail">
        <ul className="ml-6.5 grid max-w-140 gap-3 pt-1 pb-2 text-footnote">
          {items.map(({ id, source, excerpt }, at) => (
            <li key={`${id} ${at}`}>
              <p className="text-caption wrap-anywhere text-tertiary">
                {Object.hasOwn(names, source) ? names[source] : source}
              </p>
              <p className="line-clamp-3 wrap-anywhere text-secondary" title={excerpt}>
                {excerpt}
              </p>
            </li>
          ))}
        </ul>
      </FoldPresence>
    </div>
  );
}
