import { CirclePause, CirclePlay, CircleStop, ListChecks, type LucideIcon, Target } from "lucide-react";
import { searchable } from "#src/utils/search-words.ts";

export type SlashCommandId = "plan-mode" | "goal-mode" | "goal-pause" | "goal-resume" | "goal-stop";

export type SlashContext = {
  /** The mode that is chosen for the next message. */
  mode: "plan" | "goal" | undefined;
  /** Whether the next message may start work of its own. */
  canChooseMode: boolean;
  /** The state of the conversation's goal, if it has one that isn't over. */
  goal: "running" | "paused" | undefined;
};

type SlashCommand = {
  id: SlashCommandId;
  icon: LucideIcon;
  commandName: string;
  /** What people may type instead, in any language. */
  keywords: readonly string[];
  available: (context: SlashContext) => boolean;
};

const SLASH_COMMANDS: readonly SlashCommand[] = [
  {
    id: "plan-mode",
    icon: ListChecks,
    commandName: "plan",
    keywords: ["steps", "outline", "计划"],
    available: ({ canChooseMode }) => canChooseMode,
  },
  {
    id: "goal-mode",
    icon: Target,
    commandName: "goal",
    keywords: ["target", "目标"],
    available: ({ canChooseMode }) => canChooseMode,
  },
  {
    id: "goal-pause",
    icon: CirclePause,
    commandName: "goal-pause",
    keywords: ["wait", "暂停"],
    available: ({ goal }) => goal === "running",
  },
  {
    id: "goal-resume",
    icon: CirclePlay,
    commandName: "goal-resume",
    keywords: ["continue", "继续"],
    available: ({ goal }) => goal === "paused",
  },
  {
    id: "goal-stop",
    icon: CircleStop,
    commandName: "goal-stop",
    keywords: ["end", "clear", "停止"],
    available: ({ goal }) => goal !== undefined,
  },
];

export type SlashSuggestion = Pick<SlashCommand, "id" | "icon" | "commandName"> & { labelKey: SlashLabelKey };
type SlashLabelKey = `slashCommands.${SlashCommandId}` | "slashCommands.plan-mode-off" | "slashCommands.goal-mode-off";

function resolveLabelKey({ id }: SlashCommand, { mode }: SlashContext): SlashLabelKey {
  if (id === "plan-mode" && mode === "plan") return "slashCommands.plan-mode-off";
  if (id === "goal-mode" && mode === "goal") return "slashCommands.goal-mode-off";
  return `slashCommands.${id}`;
}

/** What a typed word may mean: first what begins with it, then what has it inside. */
export function matching<Item>(items: readonly Item[], termsOf: (item: Item) => readonly string[], token: string) {
  const query = searchable(token);
  const has = (test: (term: string) => boolean) => (item: Item) => termsOf(item).some((term) => test(searchable(term)));
  const beginning = items.filter(has((term) => term.startsWith(query)));
  return [...beginning, ...items.filter(has((term) => term.includes(query))).filter((one) => !beginning.includes(one))];
}

export function filterSlashCommands(token: string, context: SlashContext, limit = 5): SlashSuggestion[] {
  const available = SLASH_COMMANDS.filter((command) => command.available(context));
  const found = matching(available, ({ commandName, keywords }) => [commandName, ...keywords], token);
  return found.slice(0, limit).map((command) => ({
    id: command.id,
    icon: command.icon,
    commandName: command.commandName,
    labelKey: resolveLabelKey(command, context),
  }));
}

/**
 * The word after "/" as long as nothing else stands in the composer. With a Chinese input method the same key writes one
 * of the others.
 */
export const slashTokenOf = (text: string): string | undefined => /^[/／、](\S*)$/.exec(text)?.[1];

/** A mode that is typed in front of the message, and the message without it. */
export function typedMode(text: string): { mode: "plan" | "goal"; text: string } | undefined {
  const found = /^[/／、](plan|goal)\s/.exec(text);
  return found ? { mode: found[1] as "plan" | "goal", text: text.slice(found[0].length) } : undefined;
}
