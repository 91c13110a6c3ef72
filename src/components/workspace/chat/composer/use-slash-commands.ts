import { useState } from "react";
import { runGoalControl, useGoal, useStopGoalQuestion } from "./goal-control.ts";
import type { ChosenMode } from "./modes.ts";
import { filterSlashCommands, type SlashCommandId, slashTokenOf } from "./slash-commands.ts";

type Commands = {
  text: string;
  agentId: string;
  conversationId: string | null;
  mode: ChosenMode | undefined;
  canChooseMode: boolean;
  selectComposerMode: (mode: ChosenMode, enabled: boolean) => boolean;
  clearText: () => void;
  focusEditor: () => void;
};

/** What may be meant by "/" and a word, and what it does. */
export function useSlashCommands(composer: Commands) {
  const { text, agentId, conversationId, mode, canChooseMode, selectComposerMode, clearText, focusEditor } = composer;
  const isSureToStop = useStopGoalQuestion();
  const goal = useGoal(conversationId);
  const [isDismissed, setDismissed] = useState(false);
  const [focused, setFocused] = useState<number>();
  const token = isDismissed ? undefined : slashTokenOf(text);
  const suggestions = token === undefined ? [] : filterSlashCommands(token, { mode, canChooseMode, goal });

  const focus = (index: number | undefined) => {
    setFocused(index);
    if (index === undefined) focusEditor();
  };
  const dismiss = () => {
    setDismissed(true);
    focus(undefined);
  };
  const run = async (id: SlashCommandId) => {
    focus(undefined);
    if (id === "plan-mode" || id === "goal-mode") {
      const chosen = id === "plan-mode" ? "plan" : "goal";
      if (selectComposerMode(chosen, mode !== chosen)) clearText();
      return;
    }
    if (!conversationId) return;
    if (id === "goal-stop" && !(await isSureToStop())) return;
    clearText();
    const action = id === "goal-pause" ? "pause" : id === "goal-resume" ? "resume" : "clear";
    await runGoalControl(agentId, conversationId, action);
  };
  /** Something else is typed by now. */
  const restart = () => {
    setDismissed(false);
    setFocused(undefined);
  };
  return { suggestions, focused, focus, dismiss, run, restart };
}
