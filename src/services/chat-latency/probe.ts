import { isOneOf } from "#shared/readers.ts";
import {
  beginPerformanceOperation,
  finishPerformanceOperation,
  type PerformanceOperation,
} from "../performance-metrics/index.ts";
import { identifier, probeConfiguration, type ProbeConfiguration } from "./configuration.ts";

const MOST_SAMPLES = 32;
/** Names this kind of client to the harness. */
const CLIENT = "desktop";

const STAGES = [
  "client_send",
  "normalized_ack",
  "replayed_active",
  "first_feedback_paint",
  "confirmed_thinking_paint",
  "first_answer_paint",
  "terminal",
] as const;
export type LatencyStage = (typeof STAGES)[number];
const ACKNOWLEDGED = ["accepted", "duplicate_in_flight", "completed", "rejected"] as const;
const PHASES = ["thinking", "tool", "replying"] as const;
const ENDS = ["done", "error"] as const;
export type LatencyEnd = (typeof ENDS)[number];

export type LatencyPath = "LAN" | "P2P" | "CLOUD";

type Capture = { name: LatencyStage; at: number; status?: string | undefined; phase?: string | undefined };
type Known = {
  clientMsgId: string;
  sessionId: string | null;
  profileId: string;
  path: LatencyPath | null;
  /** Before the device has named the turn, the page calls it by its message. */
  provisionalTurnId: string;
  turnId?: string;
};
type Harness = Known & { config: ProbeConfiguration; names: Set<LatencyStage>; buffered: Capture[]; ends?: LatencyEnd };
type Measured = Known & {
  sent: PerformanceOperation;
  isAcknowledged: boolean;
  answered?: PerformanceOperation;
  isPainted: boolean;
};

export type Correlation = {
  sessionId: string | null;
  profileId: string;
  clientMsgId: string;
  provisionalTurnId: string;
};
export type LatencyEvent = {
  name: LatencyStage;
  turnId: string;
  sessionId?: string | null | undefined;
  status?: string | undefined;
  /** As the device tells it. */
  phase?: unknown;
};

const isKnown = ({ sessionId, turnId, path }: Known) => sessionId !== null && turnId !== undefined && path !== null;

/** Follows single messages from the press on "Send" to what the user sees of the answer. */
export class LatencyProbe {
  #harness: Harness[] = [];
  #measured: Measured[] = [];

  start(correlation: Correlation, at: number): boolean {
    const { sessionId, profileId, clientMsgId } = correlation;
    const isValid = (sessionId === null || identifier(sessionId)) && identifier(profileId) && identifier(clientMsgId);
    if (!isValid) return false;
    const known: Known = { ...correlation, path: null };
    const sent = beginPerformanceOperation();
    if (sent && this.#measured.length < MOST_SAMPLES && !this.#measured.some((one) => one.clientMsgId === clientMsgId))
      this.#measured.push({ ...known, sent: { ...sent, begun: at }, isAcknowledged: false, isPainted: false });
    const config = probeConfiguration();
    const isTaken = this.#harness.some(
      (one) => one.clientMsgId === clientMsgId || one.config.sample_id === config?.sample_id,
    );
    if (!config || isTaken || this.#harness.length >= MOST_SAMPLES) return false;
    const sample: Harness = { ...known, config, names: new Set(), buffered: [] };
    this.#harness.push(sample);
    return this.#capture(sample, { name: "client_send", at });
  }

  /** The way on which the message leaves. A harness that measures another one gets nothing of this message. */
  bindPath(clientMsgId: string, path: LatencyPath): void {
    for (const one of this.#measured) if (one.clientMsgId === clientMsgId) one.path = path;
    this.#harness = this.#harness.filter((one) => one.clientMsgId !== clientMsgId || one.config.network_path === path);
    this.#bind(clientMsgId, (one) => (one.path = path));
  }

  bindSession(clientMsgId: string, sessionId: string): void {
    for (const one of this.#measured) if (one.clientMsgId === clientMsgId) one.sessionId = sessionId;
    this.#bind(clientMsgId, (one) => (one.sessionId ??= sessionId));
  }

  rekey(clientMsgId: string, turnId: string, sessionId: string): void {
    for (const one of this.#measured)
      if (one.clientMsgId === clientMsgId && one.sessionId === sessionId) one.turnId = turnId;
    this.#harness = this.#harness.filter((one) => one.clientMsgId !== clientMsgId || one.path !== null);
    this.#bind(clientMsgId, (one) => {
      if (one.sessionId === sessionId) one.turnId ??= turnId;
    });
  }

  record({ name, turnId, sessionId, status, phase }: LatencyEvent, at: number): boolean {
    if (!isOneOf(STAGES, name) || !identifier(turnId)) return false;
    if (name === "normalized_ack" && (status === undefined || isOneOf(ACKNOWLEDGED, status)))
      this.#acknowledge(turnId, sessionId, status);
    const sample = this.#harness.find((one) => isOf(one, turnId));
    const known = isOneOf(PHASES, phase) ? phase : undefined;
    const isSound =
      name !== "terminal" &&
      (status === undefined || isOneOf(ACKNOWLEDGED, status)) &&
      (phase === undefined || (known !== undefined && name === "replayed_active"));
    if (!sample || !isSound || (sessionId && sample.sessionId !== null && sample.sessionId !== sessionId)) return false;
    return this.#capture(sample, { name, at, status, phase: known });
  }

  answerReceived(turnId: string): void {
    const one = this.#measured.find((sample) => isOf(sample, turnId));
    const operation = one && !one.answered ? beginPerformanceOperation() : undefined;
    if (one && operation) one.answered = operation;
  }

  /** True when somebody waits for the paint of the turn's end. */
  markTerminal(turnId: string, sessionId: string, status: LatencyEnd): boolean {
    this.#measured = this.#measured.filter((one) => !isOf(one, turnId) || (one.answered && !one.isPainted));
    const sample = this.#harness.find((one) => isOf(one, turnId) && one.sessionId === sessionId);
    if (!sample || sample.ends) return false;
    sample.ends = status;
    return true;
  }

  painted(
    name: Exclude<LatencyStage, "client_send" | "normalized_ack" | "replayed_active">,
    turnId: string,
    at: number,
  ) {
    const measured = this.#measured.find((one) => isOf(one, turnId));
    if (measured && name === "first_answer_paint" && !measured.isPainted) {
      measured.isPainted = true;
      finishPerformanceOperation("chat_answer_paint", measured.answered, connectionOf(measured));
    }
    const sample = this.#harness.find((one) => isOf(one, turnId));
    if (!sample || (name === "terminal" && !sample.ends)) return;
    this.#capture(sample, { name, at });
    // Nothing comes after it.
    if (name === "terminal") this.#harness = this.#harness.filter((one) => one !== sample);
  }

  discard(clientMsgId: string): void {
    this.#keep((one) => one.clientMsgId !== clientMsgId);
  }

  cleanup(sessionId?: string): void {
    this.#keep((one) => sessionId !== undefined && one.sessionId !== sessionId);
  }

  #keep(stays: (one: Known) => boolean): void {
    this.#harness = this.#harness.filter(stays);
    this.#measured = this.#measured.filter(stays);
  }

  #acknowledge(turnId: string, sessionId: string | null | undefined, status: string | undefined): void {
    const one = this.#measured.find((sample) => isOf(sample, turnId) && (!sessionId || sample.sessionId === sessionId));
    if (!one || one.isAcknowledged) return;
    one.isAcknowledged = true;
    const outcome = status === "rejected" ? "failure" : "success";
    finishPerformanceOperation("chat_ack", one.sent, { outcome, ...connectionOf(one) });
  }

  #bind(clientMsgId: string, change: (sample: Harness) => void): void {
    for (const sample of this.#harness) {
      if (sample.clientMsgId !== clientMsgId) continue;
      change(sample);
      if (isKnown(sample)) for (const capture of sample.buffered.splice(0)) write(sample, capture);
    }
  }

  #capture(sample: Harness, capture: Capture): boolean {
    if (sample.names.has(capture.name)) return false;
    sample.names.add(capture.name);
    if (isKnown(sample)) write(sample, capture);
    else sample.buffered.push(capture);
    return true;
  }
}

const isOf = ({ turnId, provisionalTurnId }: Known, asked: string) => asked === turnId || asked === provisionalTurnId;
const connectionOf = ({ path }: Known): { connection?: string } => (path ? { connection: path.toLowerCase() } : {});

/** One line of the console for each stage, where the harness reads it. */
function write(sample: Harness, { name, at, status, phase }: Capture): void {
  const { config, sessionId, profileId, clientMsgId, path, turnId } = sample;
  const told = JSON.stringify({
    record_type: "event",
    schema_version: "chat-ux-latency-event/v1",
    manifest_version: config.manifest_version,
    sample_id: config.sample_id,
    client: CLIENT,
    conversation: config.conversation,
    session_id: sessionId,
    profile_id: profileId,
    client_msg_id: clientMsgId,
    component: CLIENT,
    clock_domain: config.clock_domain,
    network_path: path ?? undefined,
    trace_status: config.trace_status,
    trace_id: config.trace_id,
    turn_id: turnId,
    name,
    at_ms: at,
    status,
    phase,
  });
  queueMicrotask(() => console.info(`CHAT_UX_LATENCY ${told}`));
}
