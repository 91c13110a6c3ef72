import { type LucideIcon, Sparkles } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import type { LocalSkill } from "#src/stores/workspace/agent-skills.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { composerSkills } from "./capabilities/use-composer-skills.ts";
import { runGoalControl, useGoal, useStopGoalQuestion } from "./goal-control.ts";
import type { ChosenMode } from "#src/stores/chat/kept/sent-modes.ts";
import { filterSlashCommands, matching, type SlashCommandId, slashTokenOf } from "./slash-commands.ts";

type Commands = {
  text: string;
  draftKey: string | undefined;
  agentId: string;
  conversationId: string | null;
  mode: ChosenMode | undefined;
  canChooseMode: boolean;
  selectComposerMode: (mode: ChosenMode, enabled: boolean) => boolean;
  clearText: () => void;
  focusEditor: () => void;
};

/** A command or a skill that a typed word may mean. */
export type SlashEntry = {
  group: "commands" | "skills";
  icon: LucideIcon;
  name: string;
  label: string;
  run: () => void;
};

const MOST_SKILLS = 5;

/** The skills of the agent, as soon as somebody begins to name one. */
function useNamedSkills(token: string | undefined, agentId: string, conversationId: string | null): LocalSkill[] {
  const [found, setFound] = useState<{ chat: string; skills: LocalSkill[] }>();
  const isNaming = token !== undefined;
  const chat = conversationId ?? agentId;
  useEffect(() => {
    if (!isNaming) return;
    const { isOver, end } = ownLife();
    const load = async () => {
      const { offeredSkills } = await import("./capabilities/offered-skills.ts");
      const skills = await offeredSkills(agentId, conversationId);
      if (!isOver()) setFound({ chat, skills });
    };
    load().catch((error: unknown) => console.warn("[chat] the agent's skills couldn't be read:", error));
    return end;
  }, [isNaming, agentId, conversationId, chat]);
  // Those of the chat before may be strange to this agent.
  const skills = found?.chat === chat ? found.skills : [];
  const termsOf = ({ slug, name, display_name }: LocalSkill) => [slug, name, display_name];
  return isNaming ? matching(skills, termsOf, token).slice(0, MOST_SKILLS) : [];
}

/** What may be meant by "/" and a word, and what it does. */
export function useSlashCommands(composer: Commands) {
  const { text, draftKey, agentId, conversationId, mode, canChooseMode } = composer;
  const { selectComposerMode, clearText, focusEditor } = composer;
  const { t } = useTranslation("chat");
  const isSureToStop = useStopGoalQuestion();
  const goal = useGoal(conversationId);
  const [isDismissed, setDismissed] = useState(false);
  const [focused, setFocused] = useState<number>();
  /** What Enter means: the first one, unless the pointer has gone to another. */
  const [marked, setMarked] = useState(0);
  const token = isDismissed ? undefined : slashTokenOf(text);
  const skills = useNamedSkills(canChooseMode ? token : undefined, agentId, conversationId);

  const focus = (index: number | undefined) => {
    setFocused(index);
    setMarked(index ?? 0);
    if (index === undefined) focusEditor();
  };
  const point = (index: number) => (focused === undefined ? setMarked(index) : focus(index));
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
  const commands = token === undefined ? [] : filterSlashCommands(token, { mode, canChooseMode, goal });
  const suggestions: SlashEntry[] = [
    ...commands.map(({ id, icon, commandName, labelKey }) => ({
      group: "commands" as const,
      icon,
      name: commandName,
      label: t(labelKey),
      run: () => void run(id),
    })),
    ...skills.map(({ slug, name, display_name, description }) => ({
      group: "skills" as const,
      icon: Sparkles,
      name: slug,
      label: description || display_name,
      run: () => {
        focus(undefined);
        if (composerSkills.choose(draftKey, { slug, name: display_name || name })) clearText();
      },
    })),
  ];
  /** Something else is typed by now. */
  const restart = () => {
    setDismissed(false);
    setFocused(undefined);
    setMarked(0);
  };
  return { suggestions, marked: Math.min(marked, suggestions.length - 1), focused, focus, point, dismiss, restart };
}
