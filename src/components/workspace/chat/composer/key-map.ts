import type { ShortcutBinding } from "#shared/shortcut-binding.ts";
import { matchesBinding } from "#src/stores/shortcuts/index.ts";
import { isComposing } from "#src/utils/composing.ts";

type KeyPress = Pick<KeyboardEvent, "key" | "code" | "ctrlKey" | "metaKey" | "altKey" | "shiftKey" | "isComposing"> & {
  keyCode: number;
};

type Situation = {
  /** Whether something runs that the text could go into. */
  isTurnRunning: boolean;
  hasSuggestions: boolean;
  sendBinding: ShortcutBinding | null;
};

export type ComposerKeyAction = "steer" | "send" | "firstSuggestion" | "lastSuggestion" | "dismissSuggestions";

/** What a key does in the composer. Without an answer the editor takes it. */
export function composerKeyAction(
  event: KeyPress,
  { isTurnRunning, hasSuggestions, sendBinding }: Situation,
): ComposerKeyAction | undefined {
  // This Enter ends a word, not the message.
  if (isComposing(event)) return undefined;
  if (isTurnRunning && event.key === "Enter" && (event.ctrlKey || event.metaKey)) return "steer";
  if (matchesBinding(event, sendBinding)) return "send";
  if (!hasSuggestions) return undefined;
  if (event.key === "ArrowDown" || (event.key === "Tab" && !event.shiftKey)) return "firstSuggestion";
  if (event.key === "ArrowUp") return "lastSuggestion";
  return event.key === "Escape" ? "dismissSuggestions" : undefined;
}
