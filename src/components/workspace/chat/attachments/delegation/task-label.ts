import type { t } from "#src/i18n/chat.ts";
import { humanizeDelegationGoal } from "#src/utils/chat-text/delegation-goal.ts";

type Task = { goal?: string; taskIndex: number };

/** What a task is called: its instruction in short, else its number. */
export const taskLabel = ({ goal, taskIndex }: Task, translate: typeof t): string =>
  goal?.trim() ? humanizeDelegationGoal(goal) : translate("chat:delegation.taskFallback", { index: taskIndex + 1 });
