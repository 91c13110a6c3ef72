import { randomUUID } from "node:crypto";
import type { ChatSessionView, HistoryRow } from "#shared/chat-history.ts";
import type { Device } from "../device.ts";
import type { Batch } from "../scenario/batches.ts";
import { demoScenario } from "../scenario/demo.ts";
import { fillerTurn } from "../scenario/filler.ts";
import { rowsOf } from "../scenario/scripted.ts";
import { storeUserMessage, type UserMessage } from "../scenario/turn.ts";
import type { DeviceTraits, Scenario, Step, StoredSession, StoredTurn } from "../scenario/steps.ts";
import { type Connection, tellAccount } from "./connections.ts";
import type { Goal } from "./goals.ts";
import type { LiveTurn } from "./live-turn.ts";

export type ChatSession = {
  view: ChatSessionView;
  /** Changes when the transcript is replaced. */
  generation: number;
  /** The rows of each turn, oldest first. */
  turns: HistoryRow[][];
  /** What its agent has handed on, oldest first. */
  batches: Batch[];
  live: LiveTurn | null;
  goal: Goal | null;
  /** What the user has chosen for it; the device's own choice otherwise. */
  chosen: { model?: string; connectors?: ConnectorSettings; overrides?: unknown[]; overridesChanged?: number };
};

export type ConnectorSettings = { config_revision: number; connector_preferences: unknown };

export type Agent = {
  id: string;
  name: string;
  created_at: string;
  description?: string;
  avatar_url?: string;
  /** Works for one app, and stands in no list. */
  hidden?: boolean;
};

export type ChatState = {
  traits: DeviceTraits;
  /** Whether its agents look up what no script answers. */
  looksUp: boolean;
  agents: Agent[];
  sessions: Map<string, ChatSession>;
  scripts: (Scenario["turns"][number] & { used: boolean })[];
  connections: Set<Connection>;
  /** How many further connections are refused. */
  refusals: { chat: number; events: number };
  /** How many resumes are still answered "not ready". */
  notReady: number;
  counters: { row: number; write: number };
};

const HOUR = 3_600_000;

/** The chat side of a device that has lived through the scenario's stored sessions until now. */
export function chatStateOf(now: number, scenario: Scenario = demoScenario): ChatState {
  const traits = scenario.device ?? {};
  const state: ChatState = {
    traits,
    looksUp: scenario.looksUp ?? false,
    agents: (scenario.agents?.length ? scenario.agents : [{ id: "main", name: "Tolv" }]).map(({ id, name }) => ({
      id,
      name,
      created_at: new Date(now - 400 * 24 * HOUR).toISOString(),
    })),
    sessions: new Map(),
    scripts: scenario.turns.map((script) => ({ ...script, used: false })),
    connections: new Set(),
    refusals: { chat: 0, events: 0 },
    notReady: traits.notReady ?? 0,
    counters: { row: 0, write: 0 },
  };
  for (const [at, stored] of (scenario.sessions ?? []).entries())
    storeSession(state, stored, now - (1 + 7 * at) * HOUR);
  return state;
}

export function createSession(
  state: ChatState,
  agentId: string,
  now: number,
  { id = `morvane:u1:${agentId}:${randomUUID()}`, title = "" } = {},
): ChatSession {
  const view: ChatSessionView = {
    id,
    agent_id: agentId,
    title,
    title_source: title === "" ? "" : "conversation.title",
    last_message: "",
    created_at: now,
    updated_at: now,
    is_read: true,
    is_pinned: false,
  };
  const session: ChatSession = { view, generation: 1, turns: [], batches: [], live: null, goal: null, chosen: {} };
  state.sessions.set(id, session);
  return session;
}

/** Plays stored turns at once, so that the last of them ended at the given time. */
function storeSession(state: ChatState, stored: StoredSession, ended: number): void {
  const { agent, id, title, turns = [], filler = 0 } = stored;
  const apart = filler > 0 ? 1.5 * HOUR : HOUR / 4;
  const started = ended - (filler + turns.length) * apart;
  const session = createSession(state, agent, started, { ...(id && { id }), ...(title && { title }) });
  const rowsAt = (at: number, { user: text, quotes, steps }: StoredTurn, counters: ChatState["counters"]) => {
    const user = text === undefined ? {} : { user: { text, ...(quotes && { quotes }) } };
    const ids = { sessionId: session.view.id, agentId: agent, turnId: `turn-${counters.row + 1}`, ...user };
    return rowsOf(steps, { ...ids, at: started + at * apart, counters, batches: session.batches, unwatched: true });
  };
  const fill = (counters: ChatState["counters"]) =>
    Array.from({ length: filler }, (_, at) => rowsAt(at, fillerTurn(at), counters));
  if (turns.length > 0) {
    session.turns = [...fill(state.counters), ...turns.map((turn, at) => rowsAt(filler + at, turn, state.counters))];
    session.view.last_message = textOfLast(session);
  } else if (filler > 0) {
    // An archive costs more than all the rest of a home, and most homes are never asked for it.
    const own = { ...state.counters };
    const [last, each] = [fillerTurn(filler - 1), { row: 0, write: 0 }];
    session.view.last_message = rowsAt(filler - 1, last, each).findLast(({ content }) => content)?.content ?? "";
    state.counters.row += filler * each.row;
    state.counters.write += filler * each.write;
    session.turns = onceNeeded(filler, () => fill(own));
  }
  session.view.updated_at = ended;
  session.view.is_pinned = stored.isPinned ?? false;
}

/** A list that is filled when somebody looks into it. */
function onceNeeded<Item>(length: number, fill: () => Item[]): Item[] {
  let isFilled = false;
  return new Proxy<Item[]>([], {
    get(items, key) {
      if (isFilled) return Reflect.get(items, key);
      if (key === "length") return length;
      isFilled = true;
      for (const item of fill()) items.push(item);
      return Reflect.get(items, key);
    },
  });
}

/** A message that came into the session without a turn of its own. */
export function appendMessage(
  { chat, world, onChange }: Device,
  session: ChatSession,
  message: UserMessage & { role?: HistoryRow["role"] },
  turnId = `turn-${chat.counters.row + 1}`,
): HistoryRow {
  const shelf = { turnId, counters: chat.counters, now: world.now, rows: [] };
  session.turns.push(shelf.rows);
  session.view.last_message = message.text;
  session.view.updated_at = world.now();
  const row = storeUserMessage(shelf, message);
  row.role = message.role ?? "user";
  onChange();
  return row;
}

/** Tells the account's other clients of a new message. */
export function announce(device: Device, session: ChatSession, row: HistoryRow, exceptApp?: string): void {
  const { id: session_id, agent_id } = session.view;
  const { id: msg_id, turn_id, role, content, client_msg_id } = row;
  const data = { session_id, agent_id, turn_id, kind: row.kind ?? "message", msg_id, role, content, client_msg_id };
  const frame = { type: "message.appended", turn_id, ts: device.world.now(), data } as const;
  tellAccount(device, session, frame, ({ grant }) => grant.appInstance !== exceptApp);
}

export function textOfLast(session: ChatSession): string {
  return (
    session.turns.at(-1)?.findLast((row) => (!row.kind || row.kind === "cron_summary") && row.content)?.content ?? ""
  );
}

const LETTER = /[a-z]/;
const ENDING = /^(s|n?ed|n?ing)?(?![a-z])/;

/** Whether a word stands in the text, with whatever ending; breakfast breaks nothing. */
function isSaid(word: string, text: string): boolean {
  const isOpen = LETTER.test(word.at(-1) ?? "");
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + 1))
    if (!LETTER.test(text[at - 1] ?? "") && (!isOpen || ENDING.test(text.slice(at + word.length)))) return true;
  return false;
}

/** The script for a message: the first unused one whose words occur in it. */
export function scriptFor(state: ChatState, text: string): Step[] | undefined {
  const asked = text.toLowerCase();
  const isMeant = (when: string) =>
    when
      .toLowerCase()
      .split(" + ")
      .every((part) => isSaid(part, asked));
  const script = state.scripts.find(
    ({ when, used, repeat }) => (!used || repeat) && (when === undefined || isMeant(when)),
  );
  if (script) script.used = true;
  return script?.steps;
}

/** What the agent answers. Where nothing is prepared, it looks into the home, or repeats the question for a test. */
export const stepsFor = (device: Device, session: ChatSession, text: string, attached: string[] = []): Step[] =>
  scriptFor(device.chat, text) ??
  (device.chat.looksUp
    ? [{ look: () => device.answers.to({ text, attached, agentId: session.view.agent_id, session }) }]
    : [{ say: `You said: ${text}` }]);
