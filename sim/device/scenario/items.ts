import type { DisplayResult, HistoryRow, ReplyCards, TodoList } from "#shared/chat-history.ts";
import { isRecord } from "#shared/readers.ts";
import { endTask, openBatch, storeSummary, tellOfTask } from "./batches.ts";
import { categoryOf } from "../files/kinds.ts";
import type { Step } from "./steps.ts";
import { changeRow, chatFrame, nextItem, type Place, type Play, storeRow, type Turn } from "./turn.ts";

type StepWith<Word extends string> = Extract<Step, Record<Word, unknown>>;

const CHUNK = 6;
const EVERY = 15;
/** A running text is stored after every so many increments, so history lags behind the stream. */
const STORED_EVERY = 4;

export function* streamText(
  turn: Turn,
  kind: "reasoning" | "text",
  text: string,
  step: Partial<StepWith<"say">>,
): Play {
  const place = turn.plainText ? null : nextItem(turn);
  if (place) yield chatFrame(turn, "item.started", { ...place, kind });
  const row = place || kind === "reasoning" ? storeItem(turn, kind, place ?? {}, "streaming") : null;
  const before = place ? "" : turn.text;
  const keep = (told: string, more: Partial<HistoryRow> = {}) => {
    if (row) changeRow(turn, row, { [kind === "text" ? "content" : "reasoning"]: told, ...more });
    else changeRow(turn, turn.host, { content: turn.text });
  };

  const size = turn.unwatched ? text.length : Math.max(step.chunk ?? CHUNK, 1);
  let told = 0;
  let chunks = 0;
  turn.storeText = () => keep(text.slice(0, told));
  while (told < text.length) {
    const chunk = text.slice(told, endOfChunk(text, told + size));
    told += chunk.length;
    const beat = chatFrame(turn, `${kind}.delta`, { text: chunk, ...place });
    if (kind === "text") turn.text = before + text.slice(0, told);
    if (++chunks % STORED_EVERY === 0) turn.storeText();
    yield beat;
    if (step.hold !== undefined && chunks === (step.holdAfter ?? 1)) yield { hold: step.hold };
    if (told < text.length) yield { pause: step.every ?? EVERY };
  }

  turn.storeText = () => {};
  if (place) {
    const body = step.omit ? { snapshot_omitted: true, canonical: true } : { text };
    const beat = chatFrame(turn, "item.completed", { item_id: place.item_id, kind, ...body });
    const done = { status: "done", finished_at: turn.now() };
    keep(step.omit ? "" : text, step.omit ? { ...done, canonical_omitted: true } : done);
    yield beat;
  } else keep(text, { status: "done", finished_at: turn.now() });
}

/** Never cuts a character that takes two code units. */
function endOfChunk(text: string, end: number): number {
  const last = text.charCodeAt(end - 1);
  return last >= 0xd800 && last < 0xdc00 ? end + 1 : end;
}

export function* callTool(turn: Turn, step: StepWith<"tool">): Play {
  const place = nextItem(turn);
  const call_id = `${turn.turnId}-c${place.index + 1}`;
  const args = JSON.stringify(step.args ?? {});
  const named = {
    ...(step.label !== undefined && { label: step.label }),
    ...(step.source !== undefined && { source: step.source }),
    ...(step.provider !== undefined && { provider: step.provider }),
  };
  const display_args = { args_summary: args.slice(0, 200), truncated: args.length > 200 };
  const start = { call_id, ...place, name: step.tool, arguments: step.args ?? {}, ...named, display: display_args };
  yield chatFrame(turn, "tool.start", start);
  const row = storeItem(turn, "tool", place, "running");
  changeRow(turn, row, { call_id, name: step.tool, arguments: args, ...named, display_args });
  if (step.takes) yield { pause: step.takes };

  const output = (step.result ?? "").replaceAll("{agent}", turn.agentId);
  const status = step.status ?? "success";
  const display_result: DisplayResult = {
    summary: output.slice(0, 2000),
    content_type: status === "error" ? "error" : "text",
    truncated: output.length > 2000,
    bytes: new TextEncoder().encode(output).length,
  };
  const failed = status === "error" && {
    error_code: "tool_failed",
    ...(step.connectorError && { connector_error: step.connectorError }),
  };
  const provider = step.provider !== undefined && { provider: step.provider };
  const told = { call_id, ...place, output, ...provider, ...failed, display: display_result };
  const end = chatFrame(turn, "tool.end", told);
  changeRow(turn, row, { status, content: output, ...failed, display_result, finished_at: turn.now() });
  yield end;
}

export function* updateTodo(turn: Turn, todo: StepWith<"todo">["todo"]): Play {
  const items = todo.map(([content, status], at) => ({ id: `todo-${at + 1}`, content, status }));
  const count = (status: string) => items.filter((item) => item.status === status).length;
  const summary = {
    total: items.length,
    pending: count("pending"),
    in_progress: count("in_progress"),
    completed: count("completed"),
    cancelled: 0,
  };
  const known = turn.rows.find((row) => row.kind === "todo_update");
  const place = known ? { item_id: known.item_id ?? "", index: known.item_index ?? 0 } : nextItem(turn);
  const list: TodoList = { items, summary, v: (known?.todo_list?.v ?? 0) + 1 };
  const beat = chatFrame(turn, "todo.update", { ...place, v: list.v, todos: items });
  changeRow(turn, known ?? storeItem(turn, "todo_update", place, "done"), { todo_list: list });
  changeRow(turn, turn.host, { todo_list: list });
  yield beat;
}

/** The logs of sub-agents grow this often. */
const TICK = 200;

/** Sub-agents start together and finish one after the other. */
export function* delegate(turn: Turn, step: StepWith<"delegate">): Play {
  const batch = openBatch(
    turn,
    step.by ?? "delegation",
    step.delegate.map(({ goal }) => goal),
  );
  let ends = 0;
  const team = step.delegate.map((task, at) => ({
    task,
    state: batch.tasks[at]!,
    place: nextItem(turn),
    lines: [...(task.log ?? [])],
    ends: (ends += task.takes ?? 0),
    told: 0,
  }));
  const rows = new Map(team.map((member) => [member, storeItem(turn, "subagent", member.place, "running")]));
  const report = function* (member: (typeof team)[number], preview = ""): Play {
    const { status, subagent_id, goal } = member.state;
    const told = { v: ++member.told, status, subagent_id, goal, preview };
    yield chatFrame(turn, "delegation.status", { ...member.place, ...told, session_id: turn.sessionId });
    const { item_id, index } = member.place;
    const done = status !== "running" && { finished_at: turn.now() };
    changeRow(turn, rows.get(member)!, { status, subagent: { item_id, item_index: index, ...told }, ...done });
    yield tellOfTask(turn, batch, member.state, { preview });
  };
  const write = (member: (typeof team)[number], share: number) => {
    const { lines, state } = member;
    if (state.status === "running") state.log += lines.splice(0, Math.ceil(lines.length * share)).join("");
  };

  for (const member of team) yield* report(member);
  let passed = 0;
  for (const member of team) {
    if (member.task.hold !== undefined) {
      write(member, 0.5);
      yield { hold: member.task.hold };
    }
    while (passed < member.ends && member.state.status === "running") {
      const pause = Math.min(TICK, member.ends - passed);
      yield { pause };
      for (const other of team) write(other, pause / Math.max(other.ends - passed, pause));
      passed += pause;
    }
    write(member, 1);
    endTask(batch, member.state, member.task.status ?? "completed", turn.now(), member.task.preview);
    yield* report(member, member.state.status === "interrupted" ? "" : member.task.preview);
  }
  storeSummary(turn, batch);
}

export function* compact(turn: Turn, step: StepWith<"compact">): Play {
  const index = turn.index++;
  const tell = (state: string) => chatFrame(turn, "context.compaction", { state, index, message: "" });
  const row = storeItem(turn, "context_compaction", { index }, "running");
  const start = tell("started");
  changeRow(turn, row, { context_compaction: { state: "started", message: "" } });
  yield start;
  if (step.takes) yield { pause: step.takes };
  const end = tell(step.compact);
  const status = step.compact === "succeeded" ? "done" : "error";
  changeRow(turn, row, {
    status,
    finished_at: turn.now(),
    context_compaction: { state: step.compact, message: "" },
  });
  yield end;
}

export function* showCard(turn: Turn, card: Record<string, unknown>): Play {
  const cards = turn.host.chat_attachments ?? [];
  const id = typeof card.id === "string" ? card.id : `${turn.turnId}-card-${cards.length + 1}`;
  const whole = { category: "content", kind: "content.summary", v: 1, state: "active", payload: {}, ...card, id };
  if (isRecord(whole.payload) && whole.payload["call_id"] === "last") {
    const call = turn.rows.findLast(({ call_id }) => call_id !== undefined);
    whole.payload = { ...whole.payload, call_id: call?.call_id };
  }
  const beat = chatFrame(turn, "attachment", whole);
  const known = cards.findIndex((other) => other.id === id);
  changeRow(turn, turn.host, { chat_attachments: known < 0 ? [...cards, whole] : cards.with(known, whole) });
  yield beat;
}

export function* showReplyCards(turn: Turn, cards: ReplyCards): Play {
  const beat = chatFrame(turn, "reply.cards", cards);
  changeRow(turn, turn.host, cards);
  yield beat;
}

export function* deliver(turn: Turn, files: StepWith<"make">["make"]): Play {
  const items = files.map(({ path, size }) => {
    const name = path.slice(path.lastIndexOf("/") + 1);
    const place = { ref_id: path, path, name, session_id: turn.sessionId, preview_path: "" };
    return { ...place, type: categoryOf(name), size, mtime: turn.now(), role: "deliverable" };
  });
  yield* showCard(turn, { kind: "content.media", payload: { source: "produced", items } });
}

/** What was said so far is withdrawn; the answer starts over. */
export function* withdrawText(turn: Turn): Play {
  const beat = chatFrame(turn, "text.reset");
  turn.text = "";
  for (const row of turn.rows) if (row.kind === "text") changeRow(turn, row, { status: "superseded" });
  changeRow(turn, turn.host, { content: "" });
  yield beat;
}

function storeItem(
  turn: Turn,
  kind: NonNullable<HistoryRow["kind"]>,
  place: Partial<Place>,
  status: string,
): HistoryRow {
  return storeRow(turn, {
    role: kind === "tool" ? "tool" : "assistant",
    kind,
    status,
    ...(place.item_id !== undefined && { item_id: place.item_id }),
    ...(place.index !== undefined && { item_index: place.index }),
    started_at: turn.now(),
    last_fanout_seq: turn.fanout,
  });
}
