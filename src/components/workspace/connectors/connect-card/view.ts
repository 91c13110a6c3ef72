/** What a card that asks for connections shows: functions of facts and of the one attempt that it runs itself. */

export type ConnectCardInput = {
  kind: "connector" | "channel";
  targets: readonly string[];
  connected: ReadonlySet<string>;
  /** Messengers that can't be set up here. */
  unavailable?: ReadonlySet<string>;
  /** Messengers whose set-up this card has opened. */
  inFlight?: ReadonlySet<string>;
  pairing?: ReadonlySet<string>;
  /** Is being connected, but not by this card. */
  pending?: string | undefined;
  /** Services that can be connected within the card. */
  canStart?: ReadonlySet<string>;
  confirmationPending?: boolean;
  deviceUsable: boolean;
  dismissed: boolean;
  platform: string;
};

type Attempt = { target: string; attemptId: number; phase: "waiting" | "busy"; reopenable: boolean };
type BadEnd = "failed" | "cancelled" | "expired";

export type ConnectCardLocalState = {
  active: Attempt | undefined;
  outcome: { target: string; kind: BadEnd } | undefined;
  nextAttemptId: number;
  /** Counts what was refused, so that a caller can tell. */
  rejected: number;
  expanded: boolean;
};
export const initialConnectCard: ConnectCardLocalState = {
  active: undefined,
  outcome: undefined,
  nextAttemptId: 1,
  rejected: 0,
  expanded: false,
};

type Ended = { target: string; attemptId: number };
export type ConnectCardEvent =
  | { type: "start"; target: string; reopenable: boolean; input: ConnectCardInput }
  | { type: "reopen"; target: string; input: ConnectCardInput }
  | ({ type: "progress"; phase: Attempt["phase"] } & Ended)
  | ({ type: "settle"; outcome: "done" | BadEnd } & Ended)
  | ({ type: "reject" } & Ended)
  | { type: "expand" };

type RowState = "connected" | "unavailable" | "idle" | "waiting" | "busy" | BadEnd;
type Line =
  | "purpose"
  | "unavailable"
  | "channel.waiting"
  | "connector.waiting"
  | "connector.busy"
  | "blocked"
  | "blockedFailed"
  | `connector.${BadEnd}`;

export type ConnectCardRowView = {
  target: string;
  state: RowState;
  line: Line;
  pill: "busy" | "waiting" | "pairing" | undefined;
  status: "connected" | "bound" | undefined;
  primary:
    | { action: "host" | "authorize" | "navigate" | "none"; label: "connect" | "continue" | "retry"; disabled: boolean }
    | undefined;
  reopen: { disabled: boolean } | undefined;
};
export type ConnectCardView = {
  hidden: boolean;
  summary: boolean;
  layout: "horizontal" | "list";
  rows: ConnectCardRowView[];
  /** So many there are in all, while not all are on show. */
  more: number | undefined;
  footer: { label: "done" | "notNow"; disabled: boolean } | undefined;
  blocked: boolean;
};

const FOLDED_FROM = 5;
const FOLDED_ROWS = 3;

/** What has been connected elsewhere meanwhile needs no attempt any more. */
const liveActive = ({ active }: ConnectCardLocalState, { targets, connected }: ConnectCardInput): Attempt | undefined =>
  active && targets.includes(active.target) && !connected.has(active.target) ? active : undefined;

function stateOf(target: string, local: ConnectCardLocalState, input: ConnectCardInput): RowState {
  if (input.connected.has(target)) return "connected";
  if (input.kind === "channel") {
    if (input.unavailable?.has(target)) return "unavailable";
    return input.inFlight?.has(target) ? "waiting" : "idle";
  }
  const live = liveActive(local, input);
  if (live?.target === target) return live.phase;
  if (!live && input.pending === target) return "waiting";
  return local.outcome?.target === target ? local.outcome.kind : "idle";
}

const isInFlight = (state: RowState) => state === "waiting" || state === "busy";

function primaryOf(target: string, state: RowState, local: ConnectCardLocalState, input: ConnectCardInput) {
  if (state === "connected" || state === "unavailable") return undefined;
  if (input.kind === "channel") {
    const label = state === "waiting" ? ("continue" as const) : ("connect" as const);
    return { action: "host" as const, label, disabled: !input.deviceUsable };
  }
  if (isInFlight(state)) return undefined;
  const action = input.canStart?.has(target)
    ? ("authorize" as const)
    : input.confirmationPending
      ? ("none" as const)
      : ("navigate" as const);
  const isBusy = liveActive(local, input) !== undefined || input.pending !== undefined;
  return {
    action,
    label: state === "idle" ? ("connect" as const) : ("retry" as const),
    disabled: !input.deviceUsable || isBusy || action === "none",
  };
}

function lineOf(state: RowState, { kind, deviceUsable }: ConnectCardInput, single: boolean): Line {
  if (state === "connected") return "purpose";
  if (state === "unavailable") return "unavailable";
  if (state === "waiting" || state === "busy") return kind === "channel" ? "channel.waiting" : `connector.${state}`;
  if (!deviceUsable && single) return "blocked";
  if (state === "idle") return "purpose";
  return !deviceUsable && state === "failed" ? "blockedFailed" : `connector.${state}`;
}

function rowOf(
  target: string,
  local: ConnectCardLocalState,
  input: ConnectCardInput,
  single: boolean,
): ConnectCardRowView {
  const state = stateOf(target, local, input);
  const live = liveActive(local, input);
  const canReopen = live?.target === target && live.phase === "waiting" && live.reopenable;
  return {
    target,
    state,
    line: lineOf(state, input, single),
    pill:
      state === "busy" ? "busy" : state !== "waiting" ? undefined : input.pairing?.has(target) ? "pairing" : "waiting",
    status: state !== "connected" ? undefined : input.kind === "channel" ? "bound" : "connected",
    primary: primaryOf(target, state, local, input),
    reopen: canReopen ? { disabled: !input.deviceUsable } : undefined,
  };
}

export function deriveConnectCardView(local: ConnectCardLocalState, input: ConnectCardInput): ConnectCardView {
  const { targets, dismissed, deviceUsable, platform } = input;
  const connected = targets.filter((target) => input.connected.has(target));
  const isAllConnected = targets.length > 0 && connected.length === targets.length;
  const hidden = targets.length === 0 || (dismissed && connected.length === 0);
  const summary = !hidden && (dismissed || isAllConnected);
  const shown = hidden ? [] : summary ? connected : targets;
  const isFolded = shown.length >= FOLDED_FROM && !local.expanded;
  const single = platform === "desktop" && shown.length === 1;
  const isRunning = input.kind === "connector" && targets.some((target) => isInFlight(stateOf(target, local, input)));
  return {
    hidden,
    summary,
    layout: single ? "horizontal" : "list",
    rows: (isFolded ? shown.slice(0, FOLDED_ROWS) : shown).map((target) => rowOf(target, local, input, single)),
    more: isFolded ? shown.length : undefined,
    footer: hidden || summary ? undefined : { label: connected.length ? "done" : "notNow", disabled: isRunning },
    blocked: !hidden && !summary && !deviceUsable,
  };
}

const refused = (local: ConnectCardLocalState): ConnectCardLocalState => ({ ...local, rejected: local.rejected + 1 });

/** What comes from an attempt that was given up, or begun anew, changes nothing. */
export function reduceConnectCardLocal(local: ConnectCardLocalState, event: ConnectCardEvent): ConnectCardLocalState {
  const { active, nextAttemptId } = local;
  if (event.type === "expand") return local.expanded ? local : { ...local, expanded: true };
  const { target } = event;
  if (event.type === "start") {
    const { input, reopenable } = event;
    const primary = input.targets.includes(target)
      ? primaryOf(target, stateOf(target, local, input), local, input)
      : undefined;
    if (primary?.action !== "authorize" || primary.disabled) return refused(local);
    const started: Attempt = { target, attemptId: nextAttemptId, phase: "waiting", reopenable };
    return { ...local, active: started, outcome: undefined, nextAttemptId: nextAttemptId + 1 };
  }
  if (event.type === "reopen") {
    const live = liveActive(local, event.input);
    const isOpen = live?.target === target && live.phase === "waiting" && live.reopenable;
    if (!isOpen || !event.input.deviceUsable) return refused(local);
    return { ...local, active: { ...live, attemptId: nextAttemptId }, nextAttemptId: nextAttemptId + 1 };
  }
  if (!active || active.target !== target || active.attemptId !== event.attemptId) return refused(local);
  if (event.type === "progress") return { ...local, active: { ...active, phase: event.phase } };
  const ended = { ...local, active: undefined };
  if (event.type === "reject") return refused(ended);
  return event.outcome === "done" ? ended : { ...ended, outcome: { target, kind: event.outcome } };
}
