import type {
  AppActivity,
  Message,
  ThinkingActivity,
  TodoList,
  ToolActivity,
  ToolRecord,
} from "#src/utils/chat/timeline/records.ts";

/** Everything happens at a fixed time, so that nothing on the page depends on today. */
const STARTED_AT = Date.parse("2026-09-24T09:00:00.000Z");

export const samples = {
  user: "Why did our heating bill rise?",
  thinking: "The price alone can’t explain it.\nCompare the amounts first.",
  toolQuery: "heat pump night setback",
  result: "Three pages name the night setting.",
  partialAnswer: "It isn’t the price: the tariff rose by",
  answer: "It isn’t the price. You used **412 kWh more** than a year ago, nearly all of it for the heat pump.",
  approvalBody: "May I set the night to 18 °C again?",
  clarifyBody: "Which of the two heat pumps do you mean?",
};

const agentMessage = (id: string, facts: Partial<Message>): Message => ({
  id: `gallery-${id}`,
  turnId: `gallery-${id}`,
  role: "agent",
  content: "",
  createdAt: new Date(STARTED_AT).toISOString(),
  agentStatus: "done",
  turnStartedAt: STARTED_AT,
  ...facts,
});
const said = (userStatus: NonNullable<Message["userStatus"]>): Message => ({
  id: `gallery-${userStatus}`,
  role: "user",
  content: samples.user,
  createdAt: new Date(STARTED_AT).toISOString(),
  userStatus,
});

export const reasoning = (status: ThinkingActivity["status"], text = samples.thinking): ThinkingActivity => ({
  kind: "thinking",
  id: `reasoning-${status}`,
  index: 0,
  text,
  status,
  startedAt: STARTED_AT,
  ...(status !== "streaming" && { finishedAt: STARTED_AT + 8000, durationMs: 8000 }),
});

const endings: Record<string, string> = {
  success: samples.result,
  error: "The page didn’t answer within 10 s.",
  aborted: "Stopped by the user.",
};

export const tool = (status: string, index = 1, facts: Partial<ToolRecord> = {}): ToolActivity => {
  const summary = endings[status];
  return {
    kind: "tool",
    id: `tool-${index}-${status}`,
    index,
    tool: {
      name: "web_search",
      status,
      source: { kind: "builtin", id: "web", label: "Web" },
      displayArgs: { args_summary: samples.toolQuery },
      ...(summary && { displayResult: { summary, content_type: "text", truncated: false } }),
      ...facts,
    },
  };
};
export const tools = (count: number, last = "success"): ToolActivity[] =>
  Array.from({ length: count }, (_, at) => tool(at === count - 1 ? last : "success", at));

const textOf = (status: "streaming" | "done", index: number, text: string): AppActivity => ({
  kind: "text",
  id: `text-${status}`,
  index,
  text,
  status,
});

const todos = ["Compare the bills", "Ask the heat pump", "Set the night to 18 °C", "Look again in a week"];
export const todoList = (isSettled = false): TodoList => ({
  items: todos.map((content, at) => ({
    id: `todo-${at}`,
    content,
    status: isSettled || at === 0 ? "completed" : at === 1 ? "in_progress" : "pending",
  })),
  summary: { total: 4, completed: 1, in_progress: 1, pending: 2, cancelled: 0 },
});

const after = (seconds: number) => ({ turnFinishedAt: STARTED_AT + seconds * 1000 });
const working = { agentStatus: "thinking", ...after(6) } as const;

export const messages = {
  userSent: said("sent"),
  userSending: said("sending"),
  userQueued: said("queued"),
  userFailed: said("failed"),
  initial: agentMessage("initial", { ...working, activities: [] }),
  processing: agentMessage("processing", {
    ...working,
    activities: [reasoning("done"), tool("success", 1), tool("running", 2)],
  }),
  streaming: agentMessage("streaming", {
    ...working,
    agentStatus: "streaming",
    activities: [reasoning("done"), tool("success"), textOf("streaming", 2, samples.partialAnswer)],
  }),
  completed: agentMessage("completed", {
    content: samples.answer,
    ...after(32),
    activities: [reasoning("done"), tool("success", 1), tool("success", 2)],
  }),
  aborted: agentMessage("aborted", {
    content: samples.partialAnswer,
    aborted: true,
    ...after(12),
    activities: [reasoning("done"), tool("aborted")],
  }),
  approvalWait: agentMessage("approval", {
    ...working,
    awaitingApproval: { approvalId: "approval" },
    awaitingQuestionItemId: "text-done",
    activities: [reasoning("done"), tool("success"), textOf("done", 2, samples.approvalBody)],
  }),
  clarifyWait: agentMessage("clarify", {
    ...working,
    awaitingClarify: { clarifyId: "clarify" },
    activities: [reasoning("done"), textOf("done", 1, samples.clarifyBody)],
  }),
} satisfies Record<string, Message>;
