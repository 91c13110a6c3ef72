import { type ReactNode, useState } from "react";
import type { AppActivity, CompactionActivity, SubagentActivity } from "#src/utils/chat/timeline/records.ts";
import { setChatDisclosure } from "#src/stores/chat/view-state/disclosure.ts";
import type { ChatViewScope } from "#src/stores/chat/view-state/scope.ts";
import { timelineRowsView } from "#src/utils/chat/timeline/views/rows.ts";
import { MessageBubble } from "../../bubble/message-bubble.tsx";
import { OptionChips } from "../../cards/choice-chips.tsx";
import { DeleteConfirmCard, PermissionPrompt } from "../../cards/decisions.tsx";
import { ErrorRecoveryCard } from "../../cards/error-recovery-card.tsx";
import { TodoListCard } from "../../cards/todo-list-card.tsx";
import { ContextCompactionCard } from "../../timeline/compaction-card.tsx";
import { ItemTimeline } from "../../timeline/item-timeline.tsx";
import { messages, reasoning, todoList, tool, tools } from "./samples.ts";

export const SECTIONS = {
  messages: "Messages",
  reasoning: "Thinking",
  tools: "Tools",
  supporting: "Beside it",
  interaction: "Questions",
};
export type Section = keyof typeof SECTIONS;

export type StateCase = {
  id: string;
  section: Section;
  title: string;
  component: string;
  /** Its buttons would do something real. */
  readOnly?: boolean;
  /** Each drawing of the gallery has a scope of its own, in which what is opened is remembered. */
  draw: (scope: ChatViewScope) => ReactNode;
};

const nothing = () => Promise.resolve();

type StepsProps = { id: string; steps: AppActivity[]; scope: ChatViewScope; terminal?: boolean };

const Steps = ({ id, steps, scope, terminal = false }: StepsProps) => {
  const [turn] = useState({ terminal, messageId: id, turnKey: id, scope });
  return <ItemTimeline model={timelineRowsView({ hostBody: false }, steps)} expanded turn={turn} />;
};
/** Steps that stand open at first. */
const opened = (id: string, target: string, steps: AppActivity[]) => (scope: ChatViewScope) => {
  return <Opened id={id} target={target} steps={steps} scope={scope} />;
};
const Opened = ({ target, ...steps }: StepsProps & { target: string }) => {
  useState(() => queueMicrotask(() => setChatDisclosure(steps.scope, steps.id, target, true, false)));
  return <Steps {...steps} />;
};
const steps =
  (id: string, activities: AppActivity[], terminal = false) =>
  (scope: ChatViewScope) => <Steps id={id} steps={activities} scope={scope} terminal={terminal} />;

const bubble = (id: keyof typeof messages, title: string, section: Section = "messages"): StateCase => ({
  id,
  section,
  title,
  component: "MessageBubble",
  draw: () => <MessageBubble message={messages[id]} />,
});
const thought = (id: string, title: string, draw: StateCase["draw"]): StateCase => ({
  id,
  section: "reasoning",
  title,
  component: "ReasoningItemRow",
  draw,
});
const call = (id: string, title: string, draw: StateCase["draw"], component = "ToolItemRow"): StateCase => ({
  id,
  section: "tools",
  title,
  component,
  draw,
});
const compaction = (status: CompactionActivity["status"], title: string): StateCase => ({
  id: `compact-${status}`,
  section: "supporting",
  title,
  component: "ContextCompactionCard",
  draw: () => <ContextCompactionCard status={status} />,
});
const subagent = (id: string, title: string, facts: Partial<SubagentActivity>): StateCase => ({
  id,
  section: "supporting",
  title,
  component: "ItemTimeline",
  draw: steps(id, [{ kind: "subagent", id, goal: "Read the heat pump’s log", ...facts }]),
});

const [plain, failed, long] = [
  tool("success"),
  tool("error"),
  tool("success", 1, {
    displayResult: { summary: "A long list of pages", content_type: "text", truncated: true, bytes: 16_384 },
  }),
];
const deletion = { title: "", paths: ["/Photos/Lake 014.jpg", "/Photos/Lake 015.jpg"] };

export const stateCases: readonly StateCase[] = [
  bubble("userSent", "Sent"),
  bubble("userSending", "On its way"),
  { ...bubble("userQueued", "Waits for the answer before"), readOnly: true },
  { ...bubble("userFailed", "Not sent"), readOnly: true },
  bubble("initial", "At work, nothing yet"),
  bubble("processing", "At work with a tool"),
  bubble("streaming", "Writes the answer"),
  bubble("completed", "Done"),
  bubble("aborted", "Stopped"),

  thought("reasoningEmpty", "Nothing to read yet", steps("reasoningEmpty", [reasoning("streaming", "")])),
  thought("reasoningRunning", "Thinks", steps("reasoningRunning", [reasoning("streaming")])),
  thought(
    "reasoningOpen",
    "Thinks, open",
    opened("reasoningOpen", "item:reasoning-streaming", [reasoning("streaming")]),
  ),
  thought("reasoningDone", "Has thought", steps("reasoningDone", [reasoning("done")])),
  thought(
    "reasoningDoneOpen",
    "Has thought, open",
    opened("reasoningDoneOpen", "item:reasoning-done", [reasoning("done")]),
  ),
  thought("reasoningAborted", "Was stopped", steps("reasoningAborted", [reasoning("aborted")], true)),

  call("toolRunning", "Runs", steps("toolRunning", [tool("running")])),
  call("toolDone", "Done", steps("toolDone", [plain])),
  call("toolDetail", "Done, open", opened("toolDetail", `item:${plain.id}`, [plain])),
  call("toolError", "Failed", opened("toolError", `item:${failed.id}`, [failed])),
  call("toolAborted", "Stopped", steps("toolAborted", [tool("aborted")], true)),
  call("toolNoDetail", "Nothing to open", steps("toolNoDetail", [tool("done", 1, { displayArgs: {} })])),
  call("toolTruncated", "Cut result", opened("toolTruncated", `item:${long.id}`, [long])),
  call("groupRunning", "Three, the last one runs", steps("groupRunning", tools(3, "running")), "ToolGroupRow"),
  call("groupDone", "Three", steps("groupDone", tools(3)), "ToolGroupRow"),
  call("groupOpen", "Three, open", opened("groupOpen", `group:${tools(3)[0]!.id}`, tools(3)), "ToolGroupRow"),
  call("groupLong", "Forty", steps("groupLong", tools(40)), "ToolGroupRow"),

  compaction("running", "Sums up the talk"),
  compaction("done", "Has summed it up"),
  compaction("error", "Couldn’t sum it up"),
  {
    id: "todo",
    section: "supporting",
    title: "Task list",
    component: "TodoListCard",
    draw: () => <TodoListCard data={todoList()} />,
  },
  {
    id: "todoStopped",
    section: "supporting",
    title: "Task list of a stopped turn",
    component: "TodoListCard",
    draw: () => <TodoListCard data={todoList()} interrupted />,
  },
  subagent("subagentRunning", "A helper works", { status: "running" }),
  subagent("subagentDone", "A helper is done", { status: "completed", preview: "found a change on 4 November" }),
  subagent("subagentError", "A helper failed", { status: "failed", preview: "the log is empty" }),

  bubble("approvalWait", "Asks for approval", "interaction"),
  bubble("clarifyWait", "Asks something", "interaction"),
  {
    id: "permission",
    section: "interaction",
    title: "Wants to reach files",
    component: "PermissionPrompt",
    draw: () => (
      <PermissionPrompt request={{ paths: ["/Documents/Scans"] }} outcome={{ state: "open" }} onRespond={nothing} />
    ),
  },
  {
    id: "delete",
    section: "interaction",
    title: "Wants to delete files",
    component: "DeleteConfirmCard",
    draw: () => <DeletionCard />,
  },
  {
    id: "deleteCancelled",
    section: "interaction",
    title: "The files were kept",
    component: "DeleteConfirmCard",
    draw: () => <DeletionCard isKept />,
  },
  {
    id: "error",
    section: "interaction",
    title: "A failure that can be tried again",
    component: "ErrorRecoveryCard",
    draw: () => <ErrorSample />,
  },
  {
    id: "options",
    section: "interaction",
    title: "Answers to choose from",
    component: "OptionChips",
    draw: () => (
      <OptionChips
        chips={["The old one", "The new one", "Both of them"].map((label) => ({ id: label, label }))}
        onSelect={nothing}
      />
    ),
  },
];

const DeletionCard = ({ isKept = false }) => (
  <DeleteConfirmCard
    data={deletion}
    outcome={isKept ? { state: "decided", decision: "cancel" } : { state: "open" }}
    actions={{ confirm: nothing, cancel: nothing }}
  />
);

/** Only looks as if it tried again. */
function ErrorSample() {
  const [isRetrying, setRetrying] = useState(false);
  return (
    <ErrorRecoveryCard
      recovery={{ reason: "The model didn’t answer in time." }}
      isRetrying={isRetrying}
      onRetry={() => setRetrying(true)}
    />
  );
}
