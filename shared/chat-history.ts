/** Chat history as a device answers it. Whoever reads these records from a socket treats them as outside data. */

export const TOOL_SOURCE_KINDS = ["builtin", "connector", "mcp", "skill", "app"] as const;
export const DISPLAY_CONTENT_TYPES = ["text", "markdown", "json", "error"] as const;

export type ToolSource = { kind: (typeof TOOL_SOURCE_KINDS)[number]; id: string; label: string };
export type DisplayArguments = { args_summary: string; truncated: boolean };
export type DisplayResult = {
  summary: string;
  content_type: (typeof DISPLAY_CONTENT_TYPES)[number];
  truncated: boolean;
  bytes: number;
};

export type TodoStatus = "pending" | "in_progress" | "completed" | "cancelled";
export type TodoItem = { id: string; content: string; status: TodoStatus };
export type TodoList = { items: TodoItem[]; summary: Record<TodoStatus | "total", number>; v: number };

export type TurnError = { code: string; message: string; recoverable: boolean; reason?: string };

/** What a reply shows beside its text. Whoever draws a card reads it; on the way there it is passed on as it is. */
export const REPLY_CARDS = {
  permission_request: "record",
  delete_confirm: "record",
  workspace_change: "record",
  async_task: "record",
  canvas_preview: "record",
  sub_tasks: "list",
  file_references: "list",
  suggestions: "list",
  option_chips: "list",
} as const;
export type ReplyCards = {
  [Name in keyof typeof REPLY_CARDS]?: (typeof REPLY_CARDS)[Name] extends "list" ? unknown[] : Record<string, unknown>;
};

/**
 * One stored row. A row without `kind` is the user's message, or the one host row that speaks for a whole turn;
 * the others are the items of that turn.
 */
export type HistoryRow = ReplyCards & {
  id: number;
  turn_id: string;
  role: "user" | "assistant" | "tool";
  kind?: "reasoning" | "text" | "tool" | "subagent" | "todo_update" | "context_compaction" | "steer" | "cron_summary";
  status: string;
  visible: boolean;
  created_at: string;
  created_seq: number;
  updated_seq: number;
  last_fanout_seq?: number;
  content?: string;
  reasoning?: string;
  started_at?: number;
  finished_at?: number;

  client_msg_id?: string;
  reply_to_item_id?: string;
  attachments?: unknown;
  media?: unknown;
  context?: unknown;
  quotes?: unknown;

  turn_completed_at?: number;
  error?: TurnError;
  chat_attachments?: Record<string, unknown>[];
  todo_list?: TodoList;
  delegation_summary?: Record<string, unknown>;
  goal_id?: string;
  goal_round?: number;
  activities_truncated?: boolean;

  item_id?: string;
  item_index?: number;
  activity_id?: number;
  canonical_omitted?: boolean;
  call_id?: string;
  error_code?: string;
  name?: string;
  arguments?: string;
  source?: ToolSource;
  display_args?: DisplayArguments;
  display_result?: DisplayResult;
  subagent?: Record<string, unknown>;
  context_compaction?: { state: string; message: string };
  steer?: Record<string, unknown>;
};

export type ActiveTurn = {
  turn_id: string;
  started_at: number;
  live_seq: number;
  awaiting_interaction: boolean;
  awaiting_question_item_id?: string;
};

/** `history_generation` changes when a session's transcript is replaced; older devices leave it out. */
type HistoryAnswer = {
  session_id: string;
  agent_id: string;
  history_generation?: number;
  active_turn: ActiveTurn | null;
};

export type HistoryPage = HistoryAnswer & {
  messages: HistoryRow[];
  has_more: boolean;
  has_more_newer: boolean;
  oldest_id: number | null;
  newest_id: number | null;
};

export type HistoryWatermark = { updated_seq: number; row_key: number };

export type HistoryDelta = HistoryAnswer & {
  messages: HistoryRow[];
  activities: HistoryRow[];
  truncated: boolean;
  next: HistoryWatermark;
};

export type ActivityPage = {
  session_id: string;
  agent_id: string;
  turn_id: string;
  activities: HistoryRow[];
  next_cursor: string;
  truncated: boolean;
};

/** One row of an agent's session list; times in milliseconds. */
export type ChatSessionView = {
  id: string;
  agent_id: string;
  title: string;
  title_source: "rename" | "conversation.title" | "";
  last_message: string;
  created_at: number;
  updated_at: number;
  is_read: boolean;
  is_pinned: boolean;
};
