import { type KeyboardEvent, useEffect, useRef } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import { isComposing } from "#src/utils/composing.ts";
import type { SlashCommandId, SlashSuggestion } from "./slash-commands.ts";

type SlashSuggestionsProps = {
  suggestions: readonly SlashSuggestion[];
  /** The row with the keyboard's focus; none while the editor has it. */
  focused: number | undefined;
  onFocus: (index: number | undefined) => void;
  onRun: (id: SlashCommandId) => void;
  onDismiss: () => void;
};

/** What the word after "/" may mean, above the composer. */
export function SlashSuggestions({ suggestions, focused, onFocus, onRun, onDismiss }: SlashSuggestionsProps) {
  const { t } = useTranslation("chat");
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (focused !== undefined) list.current?.querySelectorAll("button")[focused]?.focus();
  }, [focused]);

  const onKeyDown = (event: KeyboardEvent, index: number) => {
    if (isComposing(event.nativeEvent)) return;
    const { length } = suggestions;
    if (event.key === "ArrowDown") onFocus((index + 1) % length);
    else if (event.key === "ArrowUp") onFocus(index === 0 ? undefined : index - 1);
    else if (event.key === "Escape") onDismiss();
    else return;
    event.preventDefault();
  };
  return (
    <div
      ref={list}
      role="group"
      aria-label={t("slashCommands.title")}
      className="motion-pop absolute inset-x-0 bottom-full z-10 mb-2 max-h-105 overflow-y-auto rounded-card bg-elevated p-1 shadow-float"
    >
      {suggestions.map(({ id, icon: Icon, commandName, labelKey }, index) => (
        <button
          key={id}
          type="button"
          tabIndex={-1}
          className="flex h-9 w-full cursor-pointer items-center gap-3 rounded-control px-3 text-left text-small first:not-focus:bg-fill hover:bg-fill focus:bg-fill focus:outline-none"
          onKeyDown={(event) => onKeyDown(event, index)}
          onClick={() => onRun(id)}
        >
          <Icon className="size-4 text-rest" strokeWidth={1.75} aria-hidden />
          <span className="font-medium">/{commandName}</span>
          <span className="min-w-0 truncate text-secondary">{t(labelKey)}</span>
        </button>
      ))}
    </div>
  );
}
