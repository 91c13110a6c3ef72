import { Check, CircleDashed, CircleX, ListChecks } from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import type { TodoItem, TodoList } from "#src/stores/chat/timeline/records.ts";
import { ChatCard } from "../../chat-content/card/chat-card.tsx";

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

export function TodoSteps({ items, interrupted = false, settled = false, id, className }: TodoStepsProps) {
  return (
    <ul id={id} className={cn("grid grid-cols-1 gap-1.5", className)}>
      {items.map(({ id: step, content, status }) => {
        const isCurrent = status === "in_progress" && !settled && !interrupted;
        return (
          <li
            key={step}
            className={cn(
              "flex items-start gap-2.5",
              isCurrent && "font-medium text-primary",
              (status === "completed" || status === "cancelled" || interrupted) && "text-tertiary",
              status === "cancelled" && "line-through",
            )}
          >
            <span data-todo-status-icon="" className="grid h-5 w-4 shrink-0 place-items-center">
              <TodoStatusIcon status={status} interrupted={interrupted} settled={settled} />
            </span>
            <span className="min-w-0 wrap-anywhere">{content}</span>
          </li>
        );
      })}
    </ul>
  );
}

export function TodoStatusIcon({ status, interrupted, settled }: ListState & Pick<TodoItem, "status">) {
  const { t } = useTranslation("chat");
  if (status === "completed") return <Check aria-label={t("todoList.done")} className="size-4" strokeWidth={1.75} />;
  if (status === "cancelled" || interrupted)
    return <CircleX aria-label={t("todoList.dropped")} className="size-3.5 text-rest" strokeWidth={1.75} />;
  if (status === "in_progress" && settled)
    return <CircleDashed aria-label={t("todoList.open")} className="size-3.5 text-rest" strokeWidth={1.75} />;
  const isCurrent = status === "in_progress";
  return (
    <span
      role="img"
      aria-label={t(isCurrent ? "todoList.current" : "todoList.open")}
      className={cn("size-1.5 rounded-[1.5px]", isCurrent ? "motion-blink bg-lamp" : "bg-fill-active")}
    />
  );
}
