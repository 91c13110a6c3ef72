import { Scope } from "#shared/scope.ts";
import { isRecent } from "#src/utils/is-recent.ts";
import { LONGEST_SILENCE_MS } from "./event-socket.ts";

/**
 * A socket can look open although the other side has gone. The device says something every half minute, so a long
 * silence tells. Looked at only while somebody looks at the page.
 */
const CHECK_EVERY_MS = 10_000;
const FIRST_CHECK_MS = 1500;
/** Only a computer that sleeps leaves out so many checks. */
const ASLEEP_MS = 3 * CHECK_EVERY_MS;
const CHAT_SILENCE_MS = 45_000;
const REBUILD_PAUSE_MS = 30_000;
const ACK_TIMEOUT_MS = 10_000;
const MOST_SILENT_TIMEOUTS = 2;

/** The conversation of the focused socket, while a turn runs in it. */
export type GeneratingBinding = { agentId: string; sessionId: string };

type Watched = { isConnected: () => boolean; getLastFrameAt: () => number };

export type LivenessPorts = {
  events: Watched & { reconnect: () => void };
  chat: Watched & { getLastInboundFrameAt: () => number; sendResume: () => boolean };
  getGeneratingChatBinding: () => GeneratingBinding | null;
  reconnectChat: (binding: GeneratingBinding) => Promise<void>;
  /** The page was away, or the computer slept: what was silent meanwhile isn't to blame. */
  onReturn: () => void;
  /** Turns can be silent on sockets that live. */
  onCheck: () => void;
};

export class StreamLiveness {
  readonly #ports: LivenessPorts;
  #isForeground = false;
  /** Everything that runs while somebody looks. */
  #watch = new Scope();
  #rebuiltAt = { chat: -Infinity, events: -Infinity };
  #answer: { timer: ReturnType<typeof setTimeout>; silent: number; isAskedAgain: boolean } | undefined;

  constructor(ports: LivenessPorts) {
    this.#ports = ports;
  }

  setForeground(isForeground: boolean): void {
    if (isForeground === this.#isForeground) return;
    this.#isForeground = isForeground;
    this.#watch.end();
    this.noteResumeAnswer();
    if (!isForeground) return;
    this.#watch = new Scope();
    this.#ports.onReturn();
    let lookedAt = Date.now();
    const checks = setInterval(() => {
      if (Date.now() - lookedAt > ASLEEP_MS) this.#ports.onReturn();
      lookedAt = Date.now();
      this.check();
    }, CHECK_EVERY_MS);
    const first = setTimeout(() => {
      this.check();
      this.#confirmTurn();
    }, FIRST_CHECK_MS);
    this.#watch.add(() => clearInterval(checks));
    this.#watch.add(() => clearTimeout(first));
  }

  check(): void {
    if (!this.#isForeground) return;
    const { events, chat, getGeneratingChatBinding, onCheck } = this.#ports;
    const eventsSilence = this.#silenceOf(events);
    if (eventsSilence > LONGEST_SILENCE_MS) this.#rebuildEvents(`half-open: no events frame for ${eventsSilence}ms`);
    const binding = getGeneratingChatBinding();
    const chatSilence = binding ? this.#silenceOf(chat) : 0;
    if (binding && chatSilence > CHAT_SILENCE_MS) {
      void this.#rebuildChat(`half-open: no inbound frame for ${chatSilence}ms while generating`, binding);
    }
    onCheck();
  }

  /** The device has answered the question for the running turn. */
  noteResumeAnswer(): void {
    clearTimeout(this.#answer?.timer);
    this.#answer = undefined;
  }

  #silenceOf({ isConnected, getLastFrameAt }: Watched): number {
    const last = getLastFrameAt();
    return last > 0 && isConnected() ? Math.abs(Date.now() - last) : 0;
  }

  #mayRebuild(socket: "chat" | "events", reason: string): boolean {
    if (!this.#isForeground || Math.abs(Date.now() - this.#rebuiltAt[socket]) < REBUILD_PAUSE_MS) return false;
    this.#rebuiltAt[socket] = Date.now();
    console.warn(`[stream-liveness] forcing ${socket} reconnect: ${reason}`);
    return true;
  }

  #rebuildEvents(reason: string): void {
    if (this.#mayRebuild("events", reason)) this.#ports.events.reconnect();
  }

  async #rebuildChat(reason: string, binding: GeneratingBinding): Promise<boolean> {
    if (!this.#mayRebuild("chat", reason)) return false;
    try {
      await this.#ports.reconnectChat(binding);
    } catch (error) {
      console.warn("[stream-liveness] force chat reconnect failed", error);
    }
    return true;
  }

  /** Whoever comes back sees the turn as it runs now: the device is asked for it, and has to answer. */
  #confirmTurn(): void {
    if (this.#ports.getGeneratingChatBinding() && this.#ports.chat.sendResume()) this.#awaitAnswer(0, false);
  }

  #awaitAnswer(silent: number, isAskedAgain: boolean): void {
    this.noteResumeAnswer();
    if (!this.#isForeground) return;
    const timer = setTimeout(() => void this.#onAnswerMissing(), ACK_TIMEOUT_MS);
    this.#answer = { timer, silent, isAskedAgain };
  }

  async #onAnswerMissing(): Promise<void> {
    const { silent = 0, isAskedAgain = false } = this.#answer ?? {};
    this.#answer = undefined;
    const { chat, getGeneratingChatBinding } = this.#ports;
    const binding = getGeneratingChatBinding();
    if (!binding) return;
    const lastInbound = chat.getLastInboundFrameAt();
    if (isRecent(lastInbound, CHAT_SILENCE_MS)) {
      if (!isAskedAgain) chat.sendResume();
      this.#awaitAnswer(0, true);
      return;
    }
    if (silent + 1 >= MOST_SILENT_TIMEOUTS) {
      console.warn("[stream-liveness] resume ack still missing after retries, giving up");
      return;
    }
    if (!(await this.#rebuildChat("resume-ack-timeout", binding))) return;
    const now = getGeneratingChatBinding();
    if (now?.agentId === binding.agentId && now.sessionId === binding.sessionId) {
      this.#awaitAnswer(silent + 1, isAskedAgain);
    }
  }
}
