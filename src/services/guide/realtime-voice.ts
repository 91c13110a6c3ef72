import { LONGEST_VOICE_MESSAGE } from "#shared/bridge/voice-calls.ts";
import { isRecord, readJson, text } from "#shared/readers.ts";
import { desktop } from "#src/utils/desktop.ts";
import { resolveCloudBaseForQcap, type Standing, standingNow } from "#src/utils/session/index.ts";
import { getAiAccessToken } from "../account/index.ts";

export const REALTIME_MODEL = "guide-realtime";
const VOICE = "tolv";
const CONNECT_TIMEOUT_MS = 6000;
const TRANSCRIPTION = "conversation.item.input_audio_transcription.";

export type VoiceToolCall = { callId: string; name: string; arguments: string };
export type VoiceCloseReason =
  | "unauthorized"
  | "connect_timeout"
  | "open_failed"
  | "socket_error"
  | "socket_closed"
  | "scope_changed"
  | "provider_error"
  | "session_closed"
  | "closed";

export type VoiceCallbacks = {
  onUserTranscript: (text: string, isFinal: boolean) => void;
  onAssistantText: (text: string, isFinal: boolean) => void;
  /** "prescribed" sound reads out a line that the page has sent. */
  onAudioStarted: (audio: { prescribed: boolean; questionId: string | undefined }) => void;
  onAudioDelta: (pcmBase64: string) => void;
  onAudioDone: () => void;
  onResponseDone: () => void;
  onToolCalls: (calls: VoiceToolCall[]) => void;
  /** Once, and the last of all. */
  onClosed: (reason: VoiceCloseReason) => void;
};

/** Only the host may open such a line: a browser can't send a token with a socket. */
export const canUseOnboardingRealtime = (): boolean =>
  desktop()?.realtimeVoice?.open !== undefined && resolveCloudBaseForQcap() !== undefined;

/** One talk with the cloud's voice. It connects once, and a further talk needs a new one. */
export class OnboardingRealtimeVoice {
  readonly #callbacks: VoiceCallbacks;
  #phase: "idle" | "connecting" | "ready" | "closing" | "closed" = "idle";
  #standing: Standing | undefined;
  #socketId = "";
  #connecting: PromiseWithResolvers<void> | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #unsubscribe: (() => void) | undefined;
  #userText = "";
  #assistantText = "";

  constructor(callbacks: VoiceCallbacks) {
    this.#callbacks = callbacks;
  }

  get ready(): boolean {
    return this.#phase === "ready";
  }

  async connect(instructions: string, tools: readonly object[]): Promise<void> {
    const bridge = desktop()?.realtimeVoice;
    const base = resolveCloudBaseForQcap();
    if (this.#phase !== "idle" || !bridge?.open || !base || !canUseOnboardingRealtime())
      throw new Error("onboarding voice unavailable");
    this.#phase = "connecting";
    const standing = (this.#standing = standingNow());
    const token = await getAiAccessToken().catch((error: unknown) => {
      this.finish("unauthorized");
      throw error;
    });
    if (this.#phase !== "connecting") throw new Error("onboarding voice cancelled");
    if (!token || standing.isOver()) {
      this.finish("unauthorized");
      throw new Error("onboarding voice authorization unavailable");
    }
    const connecting = Promise.withResolvers<void>();
    this.#connecting = connecting;
    this.#timer = setTimeout(() => this.finish("connect_timeout"), CONNECT_TIMEOUT_MS);
    const id = crypto.randomUUID();
    this.#socketId = id;
    this.#unsubscribe = bridge.onEvent?.((event) => {
      if (event.id !== this.#socketId) return;
      if (event.type === "open") this.send("session.create", { session: sessionOf(instructions, tools) });
      else if (event.type === "message") this.receive(event.data ?? "");
      else this.finish(event.type === "error" ? "socket_error" : "socket_closed");
    });
    // Loopback has no certificate.
    const url = `${base.replace(/^http/, "ws")}/ai/v1/realtime?model=${REALTIME_MODEL}`;
    const taskId = `onboarding-voice-${Date.now()}-${Math.random().toString(36).slice(2)}`;
    const leave = (opened: string) => (opened === this.#socketId ? undefined : bridge.close?.(opened));
    bridge
      .open({ id, url, token, taskId })
      .then(leave, () => this.finish("open_failed"))
      .catch(() => {});
    return connecting.promise;
  }

  /** True for the message that completes a connect. */
  receive(data: string): boolean {
    if (this.#phase === "closed") return false;
    if (this.#standing?.isOver()) {
      this.finish("scope_changed");
      return false;
    }
    const message = readJson(data, (value) => (isRecord(value) ? value : undefined));
    if (!message) return false;
    const type = textOf(message["type"]);
    return this.#apply(type, message);
  }

  /** Ends the talk for good. */
  finish(reason: VoiceCloseReason): void {
    if (this.#phase === "closed") return;
    this.#phase = "closed";
    clearTimeout(this.#timer);
    this.#unsubscribe?.();
    const id = this.#socketId;
    this.#socketId = "";
    if (id)
      void desktop()
        ?.realtimeVoice?.close?.(id)
        .catch(() => {});
    console.info("[onboarding-voice] closed", reason);
    this.#connecting?.reject(new Error(`onboarding voice closed: ${reason}`));
    this.#callbacks.onClosed(reason);
  }

  send(type: string, fields: object = {}): void {
    if (!this.#socketId) return;
    void desktop()
      ?.realtimeVoice?.send?.(this.#socketId, JSON.stringify({ type, ...fields }))
      .catch(() => {});
  }

  /** Nobody speaks now. */
  mute = (): void => this.send("input.mute");
  appendAudio = (frame: string): void => this.send("input.audio", { audio: frame });
  /** The user has ended, also without a pause. */
  commitAudio = (): void => this.send("input.commit");
  syncTypedText = (questionId: string, typed: string): void =>
    this.send("input.text", { question_id: questionId, text: typed });
  speakLine = (line: string): void => this.send("line.speak", { text: line });
  answerTool = (callId: string, result: object): void => this.send("tool.result", { call_id: callId, result });
  instruct = (instructions: string): void => this.send("session.instructions", { text: instructions });

  close(): void {
    if (this.#phase === "ready") {
      this.#phase = "closing";
      this.send("session.close");
    }
    this.finish("closed");
  }

  #apply(type: string, message: Record<string, unknown>): boolean {
    const { onUserTranscript, onAssistantText, onAudioStarted, onAudioDelta, onToolCalls } = this.#callbacks;
    const said = (field: string) => textOf(message[field]);
    switch (type) {
      case "session.created":
        if (this.#phase !== "connecting") return false;
        this.#phase = "ready";
        clearTimeout(this.#timer);
        this.#connecting?.resolve();
        return true;
      case "error": {
        const { error } = message;
        const code = (isRecord(error) && textOf(error["code"])) || said("code");
        console.warn("[onboarding-voice] error", code.slice(0, 80));
        this.finish("provider_error");
        break;
      }
      case "session.closed":
        this.finish(this.#phase === "closing" ? "closed" : "session_closed");
        break;
      case `${TRANSCRIPTION}delta`:
        this.#userText += said("delta");
        onUserTranscript(this.#userText, false);
        break;
      case `${TRANSCRIPTION}completed`: {
        const words = said("transcript") || said("text") || this.#userText;
        this.#userText = "";
        onUserTranscript(words, true);
        break;
      }
      case "response.output_text.delta":
        this.#assistantText += said("delta");
        onAssistantText(this.#assistantText, false);
        break;
      case "response.output_text.done": {
        const words = said("text") || this.#assistantText;
        this.#assistantText = "";
        onAssistantText(words, true);
        break;
      }
      case "response.output_audio.started":
        onAudioStarted({
          prescribed: said("tts_type") === "chat_tts_text",
          questionId: said("question_id") || undefined,
        });
        break;
      case "response.output_audio.delta": {
        // A second of sound is longer than any words.
        const sound = text(LONGEST_VOICE_MESSAGE)(message["delta"]);
        if (sound) onAudioDelta(sound);
        break;
      }
      case "response.output_audio.done":
        this.#callbacks.onAudioDone();
        break;
      case "response.done":
        this.#callbacks.onResponseDone();
        break;
      case "response.function_call_arguments.done": {
        const calls = toolCallsIn(message["items"]);
        if (calls.length) onToolCalls(calls);
        break;
      }
      default:
    }
    return false;
  }
}

const textOf = (value: unknown): string => text()(value) ?? "";

const toolCallsIn = (items: unknown): VoiceToolCall[] =>
  (Array.isArray(items) ? items : []).filter(isRecord).flatMap((item) => {
    const [callId, name] = [textOf(item["call_id"]), textOf(item["name"])];
    return callId && name ? [{ callId, name, arguments: textOf(item["arguments"]) || "{}" }] : [];
  });

const sessionOf = (instructions: string, tools: readonly object[]) => ({
  model: REALTIME_MODEL,
  instructions,
  audio: {
    input: { format: { type: "pcm", rate: 16_000 } },
    output: { format: { type: "pcm_s16le", rate: 24_000 }, voice: VOICE },
  },
  tools,
});
