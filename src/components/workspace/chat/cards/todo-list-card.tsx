import { ListChecks } from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import type { TodoItem, TodoList } from "#src/utils/chat/timeline/records.ts";
import { ChatCard } from "../../chat-content/card/chat-card.tsx";
import { StepList, type StepState } from "./step-list.tsx";

type ListState = {
  /** The turn was stopped: what isn't done won't be. */
  interrupted?: boolean | undefined;
  /** The turn has ended: nothing is at work any more. */
  settled?: boolean | undefined;
};

/** What was given up doesn't count. */
export function todoTotals({ items }: Pick<TodoList, "items">): { completed: number; total: number } {
  const completed = items.filter(({ status }) => status === "completed").length;
  return { completed, total: items.filter(({ status }) => status !== "cancelled").length };
}

type TodoListCardProps = ListState & { data: Pick<TodoList, "items">; className?: string };

/** The agent's own list of what it has to do. */
export function TodoListCard({ data, interrupted = false, settled = false, className }: TodoListCardProps) {
  const { t } = useTranslation("chat");
  return (
    <ChatCard
      icon={<ListChecks data-todo-list-header-icon="" className="size-4" strokeWidth={1.75} />}
      title={t("todoList.title")}
      titleClassName="text-caption"
      headerRight={t("todoList.progress", todoTotals(data))}
      className={cn(className)}
    >
      <TodoSteps items={data.items} interrupted={interrupted} settled={settled} />
    </ChatCard>
  );
}

type TodoStepsProps = ListState & { items: readonly TodoItem[]; id?: string; className?: string };

export const TodoSteps = ({ items, interrupted, settled, ...list }: TodoStepsProps) => (
  <StepList
    {...list}
    steps={items.map(({ id: key, content: text, status }) => {
      return { key, text, state: stateOf({ status, interrupted, settled }) };
    })}
  />
);

function stateOf({ status, interrupted, settled }: ListState & Pick<TodoItem, "status">): StepState {
  if (status === "completed") return "done";
  if (interrupted) return "left";
  if (status === "cancelled") return "dropped";
  if (status === "in_progress") return settled ? "halted" : "current";
  return "open";
}
