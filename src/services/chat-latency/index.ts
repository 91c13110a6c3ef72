import { performanceEpoch } from "../performance-metrics/index.ts";
import type { Correlation, LatencyEnd, LatencyEvent, LatencyPath, LatencyProbe, LatencyStage } from "./probe.ts";

export type ChatPaint = "first_feedback_paint" | "confirmed_thinking_paint" | "answer" | "terminal";

type PaintRequest = {
  name: ChatPaint;
  turnId: string;
  sessionId: string | null;
  /** Real words of the answer are among what was painted. */
  actualAnswerText?: boolean | undefined;
};
export type PaintHandle = { onRecorded: (recorded: () => void) => void; cancel: () => void };

/** Loaded with the first message that is measured; nearly none is. */
let loading: Promise<LatencyProbe> | undefined;
let loaded: LatencyProbe | undefined;
async function load(): Promise<LatencyProbe> {
  const { LatencyProbe: Probe } = await import("./probe.ts");
  loaded = new Probe();
  return loaded;
}

/** In the order of the calls, with the time of each. */
function withProbe(work: (probe: LatencyProbe, at: number) => void): void {
  const at = performance.now();
  if (loaded) work(loaded, at);
  else void loading?.then((probe) => work(probe, at)).catch(() => {});
}

/** The user has sent a message. Unless somebody measures it, nothing follows from this. */
export function startChatUxLatencySample(correlation: Correlation): void {
  const isWanted = globalThis.__morvaneChatUxProbeConfig !== undefined || performanceEpoch() !== null;
  if (!isWanted && !loaded) return;
  loading ??= load();
  withProbe((probe, at) => void probe.start(correlation, at));
}
export const bindChatUxLatencySampleNetworkPath = (clientMsgId: string, path: LatencyPath): void =>
  withProbe((probe) => probe.bindPath(clientMsgId, path));
export const bindChatUxLatencySampleSession = (clientMsgId: string, sessionId: string): void =>
  withProbe((probe) => probe.bindSession(clientMsgId, sessionId));
export const rekeyChatUxLatencySample = (clientMsgId: string, turnId: string, sessionId: string): void =>
  withProbe((probe) => probe.rekey(clientMsgId, turnId, sessionId));
export const recordChatUxLatencyEvent = (event: LatencyEvent): void =>
  withProbe((probe, at) => void probe.record(event, at));
export const recordChatUxAnswerReceived = (turnId: string): void => withProbe((probe) => probe.answerReceived(turnId));
export const discardChatUxLatencySample = (clientMsgId: string): void =>
  withProbe((probe) => probe.discard(clientMsgId));
export const cleanupChatUxLatencyProbe = (sessionId?: string): void => withProbe((probe) => probe.cleanup(sessionId));
/** True when somebody waits for the paint of the turn's end. */
export const markChatUxLatencyTerminal = (turnId: string, sessionId: string, status: LatencyEnd): boolean =>
  loaded?.markTerminal(turnId, sessionId, status) ?? false;

const stageOf: Record<ChatPaint, Exclude<LatencyStage, "client_send" | "normalized_ack" | "replayed_active">> = {
  first_feedback_paint: "first_feedback_paint",
  confirmed_thinking_paint: "confirmed_thinking_paint",
  answer: "first_answer_paint",
  terminal: "terminal",
};

/** Notes when something of a turn first reaches the screen. Without anybody who measures there is no handle. */
export function scheduleChatUxLatencyPaint({ name, turnId, actualAnswerText }: PaintRequest): PaintHandle | undefined {
  if (!loading || (name === "answer" && !actualAnswerText)) return undefined;
  let recorded = () => {};
  // What stands now is painted with the next frame, so it can be seen when the one after begins.
  let frame = requestAnimationFrame(() => {
    frame = requestAnimationFrame(() => {
      withProbe((probe, at) => probe.painted(stageOf[name], turnId, at));
      recorded();
    });
  });
  return { onRecorded: (callback) => void (recorded = callback), cancel: () => cancelAnimationFrame(frame) };
}

export const cancelChatUxLatencyPaint = (handle: PaintHandle | undefined): void => handle?.cancel();
