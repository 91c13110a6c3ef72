import { type AriaAttributes, type KeyboardEvent, useEffect, useLayoutEffect, useRef } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { isComposing } from "#src/utils/composing.ts";
import type { SlashEntry } from "./use-slash-commands.ts";

/** Ties an editor, which keeps the keyboard, to the list that belongs to its text. */
export const tieToSuggestions = (id: string, marked: number): AriaAttributes => ({
  "aria-autocomplete": "list",
  "aria-haspopup": "listbox",
  "aria-controls": id,
  "aria-activedescendant": `${id}-${marked}`,
});

type SlashSuggestionsProps = {
  id: string;
  suggestions: readonly SlashEntry[];
  /** In the middle of the window there is more room below. */
  landing: boolean;
  /** The row that Enter means. */
  marked: number;
  /** The row with the keyboard's focus; none while the editor has it. */
  focused: number | undefined;
  onFocus: (index: number | undefined) => void;
  onPoint: (index: number) => void;
  onDismiss: () => void;
};

/** What stays free above the list and below it, and two rows. */
const [MARGIN, LEAST] = [16, 80];

/** What the word after "/" may mean, beside the composer. */
export function SlashSuggestions(props: SlashSuggestionsProps) {
  const { id, suggestions, landing, marked, focused, onFocus, onPoint, onDismiss } = props;
  const { t } = useTranslation("chat");
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (focused !== undefined) list.current?.querySelectorAll("button")[focused]?.focus();
  }, [focused]);

  useLayoutEffect(() => {
    const element = list.current;
    const box = element?.parentElement?.getBoundingClientRect();
    if (!element || !box || landing) return;
    // What Enter means stands first, and mustn't lie above a low window.
    element.style.maxHeight = `min(420px, ${Math.max(box.top - MARGIN, LEAST)}px)`;
  });

  const onKeyDown = (event: KeyboardEvent, index: number) => {
    const { key, ctrlKey, altKey, metaKey } = event;
    if (isComposing(event.nativeEvent) || ctrlKey || altKey || metaKey) return;
    const { length } = suggestions;
    // Who types on means the text, where the character goes with the focus.
    if ((key.length === 1 && key !== " ") || key === "Backspace") return onFocus(undefined);
    if (key === "ArrowDown") onFocus((index + 1) % length);
    else if (key === "ArrowUp") onFocus(index === 0 ? undefined : index - 1);
    else if (key === "Escape") onDismiss();
    else return;
    event.preventDefault();
  };
  return (
    <div
      ref={list}
      id={id}
      role="listbox"
      aria-label={t("slashCommands.title")}
      className={cn(
        "motion-pop absolute inset-x-0 z-10 max-h-105 overflow-y-auto rounded-card bg-elevated p-1 shadow-float",
        landing ? "top-full mt-2" : "bottom-full mb-2",
      )}
    >
      {suggestions.map(({ group, icon: Icon, name, label, run }, index) => (
        <button
          key={`${group} ${name}`}
          type="button"
          id={`${id}-${index}`}
          role="option"
          aria-selected={index === marked}
          tabIndex={-1}
          className={cn(
            "flex h-9 w-full cursor-pointer items-center gap-3 rounded-control px-3 text-left text-small focus:outline-none",
            index === marked && "bg-fill",
          )}
          onPointerMove={() => index !== marked && onPoint(index)}
          onKeyDown={(event) => onKeyDown(event, index)}
          onClick={run}
        >
          <Icon className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
          <span className="max-w-3/4 shrink-0 truncate font-medium">/{name}</span>
          <span className="min-w-0 truncate text-secondary">{label}</span>
        </button>
      ))}
    </div>
  );
}
