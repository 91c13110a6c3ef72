import { create } from "zustand";
import { boundedId } from "#shared/chat-protocol.ts";
import { isRecord } from "#shared/readers.ts";

export type TurnPhase = { phase: string; toolName?: string };
export type TurnTiming = { turnId: string; startedAt: number; lastActivityAt: number };

/** Which sessions of the account have a running turn, whichever client started it. */
export type TurnState = {
  turnStateBySession: ReadonlyMap<string, "generating">;
  /** A session has at most one running turn. */
  turnIdToSession: ReadonlyMap<string, string>;
  agentBySession: ReadonlyMap<string, string>;
  turnPhaseBySession: ReadonlyMap<string, TurnPhase>;
  turnTimingBySession: ReadonlyMap<string, TurnTiming>;
};

/** A running turn as the device tells of it. */
export type ActiveTurnInfo = {
  session_id: string;
  turn_id: string;
  agent_id?: string | undefined;
  phase?: string | undefined;
  tool_name?: string | undefined;
  started_at?: number | undefined;
  last_activity_at?: number | undefined;
};

const MAX_SESSIONS = 128;
const MAX_PHASE_NAME_LENGTH = 64;
const MAX_TOOL_NAME_LENGTH = 256;
const VALID_TURN_PHASES: ReadonlySet<string> = new Set(["thinking", "tool", "replying", "clarify", "compressing"]);

const isId = (value: unknown) => boundedId(value) !== undefined;
const isTime = (value: unknown): value is number => Number.isFinite(value) && (value as number) >= 0;

export function isActiveTurnInfo(value: unknown): value is ActiveTurnInfo {
  if (!isRecord(value) || !isId(value["session_id"]) || !isId(value["turn_id"])) return false;
  const { agent_id, phase, tool_name, started_at, last_activity_at } = value;
  return (
    (agent_id === undefined || isId(agent_id)) &&
    (phase === undefined || boundedId(phase, MAX_PHASE_NAME_LENGTH) !== undefined) &&
    (tool_name === undefined || tool_name === "" || boundedId(tool_name, MAX_TOOL_NAME_LENGTH) !== undefined) &&
    [started_at, last_activity_at].every((time) => time === undefined || isTime(time))
  );
}

const nothing = (): TurnState => ({
  turnStateBySession: new Map(),
  turnIdToSession: new Map(),
  agentBySession: new Map(),
  turnPhaseBySession: new Map(),
  turnTimingBySession: new Map(),
});

/** A state that can still be written: every map is new, so that subscribers see the change. */
type Draft = { [Key in keyof TurnState]: Map<string, TurnState[Key] extends ReadonlyMap<string, infer V> ? V : never> };
const draftOf = (state: TurnState): Draft => ({
  turnStateBySession: new Map(state.turnStateBySession),
  turnIdToSession: new Map(state.turnIdToSession),
  agentBySession: new Map(state.agentBySession),
  turnPhaseBySession: new Map(state.turnPhaseBySession),
  turnTimingBySession: new Map(state.turnTimingBySession),
});

function forgetTurnsOf(draft: Draft, sessionId: string): void {
  for (const [turnId, session] of draft.turnIdToSession)
    if (session === sessionId) draft.turnIdToSession.delete(turnId);
}

function forgetSession(draft: Draft, sessionId: string): void {
  draft.turnStateBySession.delete(sessionId);
  draft.agentBySession.delete(sessionId);
  draft.turnPhaseBySession.delete(sessionId);
  draft.turnTimingBySession.delete(sessionId);
  forgetTurnsOf(draft, sessionId);
}

/** False when there is no room, or the turn belongs to another session. */
function enterTurn(draft: Draft, turn: ActiveTurnInfo, known?: TurnTiming): boolean {
  const { session_id: sessionId, turn_id: turnId } = turn;
  if (!draft.turnStateBySession.has(sessionId) && draft.turnStateBySession.size >= MAX_SESSIONS) return false;
  if ((draft.turnIdToSession.get(turnId) ?? sessionId) !== sessionId) return false;
  forgetTurnsOf(draft, sessionId);
  draft.turnStateBySession.set(sessionId, "generating");
  draft.turnIdToSession.set(turnId, sessionId);
  if (turn.agent_id) draft.agentBySession.set(sessionId, turn.agent_id);
  const earlier = known?.turnId === turnId ? known : undefined;
  const startedAt = turn.started_at ?? earlier?.startedAt ?? Date.now();
  const lastActivityAt = turn.last_activity_at ?? earlier?.lastActivityAt ?? startedAt;
  draft.turnTimingBySession.set(sessionId, { turnId, startedAt, lastActivityAt });
  return true;
}

type TurnStateStore = TurnState & {
  /** A full snapshot replaces everything; one for some sessions speaks only for them. */
  applyTurnSnapshot: (
    active: unknown,
    options?: { scopeSessionIds?: ReadonlySet<string>; preserveExisting?: boolean },
  ) => void;
  applyTurnStart: (turn: unknown) => boolean;
  applyTurnEnd: (turn: { turn_id?: string | undefined; session_id?: string | undefined }) => void;
  applyTurnProgress: (sessionId: string, phase: string, toolName?: string, occurredAt?: number) => void;
  /** The page itself has settled the session's turn. */
  clearSession: (sessionId: string, turnId?: string) => void;
  reset: () => void;
};

export const useTurnStateStore = create<TurnStateStore>((set, get) => ({
  ...nothing(),

  applyTurnSnapshot(active, { scopeSessionIds: scope, preserveExisting = false } = {}) {
    const start = preserveExisting || scope ? get() : nothing();
    const draft = draftOf(start);
    for (const sessionId of scope ?? []) forgetSession(draft, sessionId);
    const turns = Array.isArray(active) ? active.filter(isActiveTurnInfo).slice(0, MAX_SESSIONS) : [];
    for (const turn of turns) {
      if (scope && !scope.has(turn.session_id)) continue;
      if (!enterTurn(draft, turn, start.turnTimingBySession.get(turn.session_id))) continue;
      if (!turn.phase || !VALID_TURN_PHASES.has(turn.phase)) continue;
      draft.turnPhaseBySession.set(turn.session_id, phaseOf(turn.phase, turn.tool_name));
    }
    set(draft);
  },

  applyTurnStart(turn) {
    if (!isActiveTurnInfo(turn)) return false;
    const state = get();
    const draft = draftOf(state);
    const entered = enterTurn(draft, turn);
    if (entered) set({ ...draft, turnPhaseBySession: state.turnPhaseBySession });
    return entered;
  },

  applyTurnEnd({ turn_id: turnId, session_id }) {
    const owner = turnId && get().turnIdToSession.get(turnId);
    if (!owner || (session_id ?? owner) !== owner) return;
    const draft = draftOf(get());
    forgetSession(draft, owner);
    set(draft);
  },

  applyTurnProgress(sessionId, phase, toolName, occurredAt) {
    const { turnStateBySession, turnPhaseBySession, turnTimingBySession } = get();
    if (phase === "done" || phase === "error" || !turnStateBySession.has(sessionId)) return;
    const timing = turnTimingBySession.get(sessionId);
    const at = isTime(occurredAt) ? occurredAt : Date.now();
    set({
      turnPhaseBySession: new Map(turnPhaseBySession).set(sessionId, phaseOf(phase, toolName)),
      ...(timing && {
        turnTimingBySession: new Map(turnTimingBySession).set(sessionId, {
          ...timing,
          lastActivityAt: Math.max(timing.lastActivityAt, at),
        }),
      }),
    });
  },

  clearSession(sessionId, turnId) {
    if (!sessionId) return;
    const state = get();
    const draft = draftOf(state);
    const owner = turnId && state.turnIdToSession.get(turnId);
    if (turnId && owner !== sessionId) {
      if (draft.turnIdToSession.delete(turnId)) set(draft);
    } else if (state.turnStateBySession.has(sessionId)) {
      forgetSession(draft, sessionId);
      set(draft);
    }
  },

  reset: () => set(nothing()),
}));

export const isAsking = (sessionId: string): boolean =>
  useTurnStateStore.getState().turnPhaseBySession.get(sessionId)?.phase === "clarify";

/** The session in which an agent waits for an answer; of several, the one that has asked last. */
export function askingSessionOf(agentId: string): string | undefined {
  const { agentBySession, turnTimingBySession } = useTurnStateStore.getState();
  const askedAt = (sessionId: string) => turnTimingBySession.get(sessionId)?.lastActivityAt ?? 0;
  return [...agentBySession.keys()]
    .filter((sessionId) => agentBySession.get(sessionId) === agentId && isAsking(sessionId))
    .toSorted((one, other) => askedAt(other) - askedAt(one))[0];
}

const phaseOf = (phase: string, toolName: string | undefined): TurnPhase => ({
  phase,
  ...(toolName !== undefined && { toolName }),
});
