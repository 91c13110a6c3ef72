import { ChevronDown, ListChecks } from "lucide-react";
import { useId, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import { todoTotals, TodoSteps } from "../cards/todo-list-card.tsx";
import { useActiveTurnTodo } from "./active-turn-todo.ts";
import { ComposerStatusBanner } from "./composer-status-banner.tsx";

/** How far the running turn is, wherever the conversation is scrolled to. */
export function ActiveTodoPill() {
  const { t } = useTranslation("chat");
  const todo = useActiveTurnTodo()?.todo;
  const [isOpen, setOpen] = useState(false);
  const list = useId();
  if (!todo) return null;
  const { items } = todo;
  const current =
    items.find(({ status }) => status === "in_progress") ?? items.find(({ status }) => status === "pending");
  return (
    <ComposerStatusBanner testId="active-todo-pill" className="pl-3.75 text-footnote text-secondary">
      <button
        type="button"
        aria-expanded={isOpen}
        aria-controls={isOpen ? list : undefined}
        className="flex w-full cursor-pointer items-center gap-2 text-left"
        onClick={() => setOpen(!isOpen)}
      >
        <ListChecks className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
        <span className="min-w-0 flex-1 truncate">{isOpen || !current ? t("todoList.title") : current.content}</span>
        <span className="shrink-0 text-tertiary tabular-nums">{t("todoList.progress", todoTotals(todo))}</span>
        <ChevronDown
          className={cn("size-3.5 shrink-0 text-rest transition-transform", !isOpen && "rotate-180")}
          strokeWidth={1.75}
          aria-hidden
        />
      </button>
      {isOpen && <TodoSteps id={list} items={items} className="mt-2 max-h-45 overflow-y-auto [&>li]:gap-2" />}
    </ComposerStatusBanner>
  );
}
