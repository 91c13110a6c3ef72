import { createStore } from "zustand";
import { waitAtMost } from "#shared/within-time.ts";
import { type GuideContext, SAVE_TOOL_NAME } from "#src/services/guide/instructions.ts";
import { type GuideProfileUpdate, parseUpdate, questionsIn } from "#src/services/guide/profile-update.ts";
import type { VoiceCloseReason, VoiceToolCall } from "#src/services/guide/realtime-voice.ts";
import { guideSpeechExcerpt } from "#src/services/guide/speech-excerpt.ts";
import { guideHasStartInstruction } from "#src/services/guide/start-instruction.ts";
import { GuideSpeechQueue } from "#src/services/guide/speech-queue.ts";
import { NothingSaidError, transcribeChatAudio } from "#src/services/speech/transcribe.ts";
import { pause } from "#src/utils/pause.ts";
import type { GuideReply } from "./reply.ts";
import { SpokenAnswer } from "./spoken-answer.ts";
import { VoiceLine } from "./voice-line.ts";
import { VoiceSound } from "./voice-sound.ts";

const REFUSED_PAUSE_MS = 300;
/** So long the user waits for anything to come of an answer or a line. */
const REPLY_MS = 8000;
/** What was said may come a moment after what follows from it. */
const TRANSCRIPT_MS = 1500;

export type VoiceTrouble = "denied" | "noMicrophone" | "failed" | "nothingHeard" | "notWritten";
export type VoiceState = {
  status: "idle" | "starting" | "recording" | "transcribing";
  /** The assistant can be heard. */
  isSpeaking: boolean;
  /** What it says, in its own words. */
  caption: string | undefined;
  /** What it has understood until now. */
  heard: string;
  trouble: VoiceTrouble | undefined;
  /** The user wants to hear it. */
  isOn: boolean;
};

/** The talk, as far as the voice takes part in it. */
export type VoicedTalk = {
  /** The question on show, while the user may answer it. */
  context: () => GuideContext | undefined;
  /** Whether the device takes what a model has understood. */
  takesUpdates: () => boolean;
  accept: (update: GuideProfileUpdate, said: string) => GuideProfileUpdate | undefined;
  /** What follows when an answer has left its question open. */
  miss: () => GuideProfileUpdate | undefined;
  /** Saves an answer and shows what comes next. Undefined when that failed; the words are kept then. */
  save: (update: GuideProfileUpdate, said: string) => Promise<GuideReply | undefined>;
  /** The same for an answer that nobody has understood yet. */
  tell: (said: string) => Promise<GuideReply | undefined>;
  /** Puts words where the user finds them and can send them. */
  keep: (said: string) => void;
};

/**
 * Speaks and listens in the first talk. Whoever cuts in ends the whole line to the cloud, unless that had nothing more to
 * say: what still comes of an interrupted answer, late, twice or never, then reaches nobody.
 */
export class GuideVoice {
  readonly store = createStore<VoiceState>(() => ({
    status: "idle",
    isSpeaking: false,
    caption: undefined,
    heard: "",
    trouble: undefined,
    isOn: true,
  }));
  readonly #talk: VoicedTalk;
  readonly #patienceMs: number;
  readonly #line: VoiceLine;
  readonly #sound = new VoiceSound((isSpeaking) => {
    this.#set({ isSpeaking });
    const answer = this.#answer;
    if (!isSpeaking && answer?.isCommitted && !answer.isTaken) this.#await(answer);
  });
  readonly #queue = new GuideSpeechQueue(() => this.#isHere && this.#now.isOn);
  readonly #handled = new Set<string>();
  #isHere = true;
  /** The cloud was asked for something that hasn't ended. */
  #isOwed = false;
  /** Nobody looked while the question should have been heard. */
  #isUnheard = false;
  /** What is to be heard next. A later wish replaces it. */
  #wish: { text: string } | undefined;
  #answer: SpokenAnswer | undefined;
  #unwritten: SpokenAnswer | undefined;
  /** For an answer or a wish of which nothing comes. */
  #patience: ReturnType<typeof setTimeout> | undefined;

  constructor(talk: VoicedTalk, patienceMs = REPLY_MS) {
    this.#talk = talk;
    this.#patienceMs = patienceMs;
    this.#line = new VoiceLine({
      context: talk.context,
      callbacks: {
        onUserTranscript: (text, isFinal) => this.#understand(text, isFinal),
        onAssistantText: (text, isFinal) => this.#describe(text, isFinal),
        onAudioStarted: () => this.#beginSound(),
        onAudioDelta: (sound) => this.#now.isOn && this.#sound.play(sound),
        onAudioDone: () => void this.#sound.finish(),
        onResponseDone: () => this.#endResponse(),
        onToolCalls: (calls) => void this.#take(calls),
      },
      onLost: (reason) => this.#lose(reason),
    });
    this.#queue.subscribe(() => this.#set({ isSpeaking: this.#queue.getSnapshot().speaking }));
  }

  get #now(): VoiceState {
    return this.store.getState();
  }
  #set(change: Partial<VoiceState>): void {
    this.store.setState(change);
  }
  #isLive = (): boolean => this.#isHere && this.#line.isUsable && this.#talk.takesUpdates();

  /** How loud the one is who speaks, from 0 to 1. */
  readonly level = (): number =>
    this.#now.status === "recording"
      ? (this.#answer?.level ?? 0)
      : (this.#queue.getOutputLevel() ?? this.#sound.level());

  /** Reads a line out. Where the cloud can't talk, it is made sentence by sentence. */
  async say(line: string): Promise<void> {
    const text = guideSpeechExcerpt(line);
    this.silence();
    this.#isUnheard = document.hidden;
    if (!this.#isHere || !this.#now.isOn || document.hidden) return;
    const isWanted = this.#expect(text);
    while (isWanted() && this.#isLive()) {
      try {
        const client = await this.#line.connect();
        if (isWanted()) client.speakLine(text);
        return;
      } catch {
        await pause(REFUSED_PAUSE_MS);
      }
    }
    if (!isWanted()) return;
    this.#forgetWish();
    this.#queue.speakImmediate(text);
  }

  /** Falls silent at once, and nothing of what was being said comes after it. */
  silence(): void {
    this.#isUnheard = false;
    this.#queue.cancel();
    this.#sound.stop();
    this.#set({ caption: undefined });
    if (this.#answer) return;
    this.#forgetWish();
    if (this.#isOwed) this.#hangUp();
  }

  turn(isOn: boolean): void {
    this.#set({ isOn });
    if (!isOn) this.silence();
  }

  /** Opens the microphone for one answer to the question on show. */
  async listen(): Promise<void> {
    const context = this.#talk.context();
    if (!this.#isHere || this.#answer || !context || context.question === "done") return;
    this.silence();
    const answer = new SpokenAnswer(context.question);
    this.#answer = answer;
    this.#set({ status: "starting", trouble: undefined, heard: "" });
    void this.#deliver(answer);
    try {
      await answer.record(
        () => this.commit(),
        () => {
          const isShort = !answer.isLongEnough;
          this.commit();
          if (isShort) this.#set({ trouble: "failed" });
        },
      );
      if (this.#answer === answer && !answer.isCommitted) this.#set({ status: "recording" });
    } catch (error) {
      if (this.#answer !== answer) return;
      console.warn("[onboarding-voice] no microphone:", error instanceof Error ? error.name : "");
      this.#drop();
      this.#set({ trouble: troubleOf(error) });
    }
  }

  /** The button stays pressed, and as long as it does nothing else ends the answer. */
  hold(): void {
    if (this.#answer) this.#answer.isHeld = true;
  }

  /** The user has said all. */
  commit(): void {
    const answer = this.#answer;
    if (!answer || answer.isCommitted) return;
    if (!answer.isLongEnough) return this.#drop();
    answer.commit();
    this.#await(answer);
    if (!answer.isDelivered && !this.#isLive()) void this.#write(answer);
  }

  /** What was being said doesn't count. */
  cancel(): void {
    if (this.#answer && !this.#answer.isTaken) this.#drop();
  }

  /** Somebody types instead of speaking. What was said already stays. */
  giveWay(): void {
    if (this.#answer?.isSilent) this.cancel();
  }

  /** An answer came without the microphone, so what was wrong with that doesn't matter any more. */
  forgive(): void {
    this.#unwritten = undefined;
    this.#set({ trouble: undefined });
  }

  /** Nobody looks: microphone and line close. What was said until then waits in the field. */
  rest(): void {
    const answer = this.#answer;
    const isCutShort = this.#isUnheard || this.#now.isSpeaking || !!this.#wish || !!answer?.isTaken;
    this.leave();
    this.#isUnheard = isCutShort;
    if (!answer || answer.isTaken || !answer.isLongEnough) return;
    if (answer.words) this.#talk.keep(answer.words);
    else void this.#write(answer);
  }

  /** Somebody looks again, and hears the question from its beginning if nobody has heard it to its end. */
  wake(question: string): void {
    if (this.#isUnheard) void this.say(question);
  }

  /** Tries once more to write down what was said. */
  retry(): void {
    if (this.#unwritten) void this.#write(this.#unwritten);
  }

  /** Microphone and line close. */
  leave(): void {
    this.#drop();
    this.silence();
    this.#hangUp();
  }

  /** For good. */
  end(): void {
    this.#isHere = false;
    this.leave();
    this.#sound.end();
  }

  /** Waits for a line to be heard. A cloud that says nothing is as good as one that refuses. */
  #expect(text: string): () => boolean {
    const wish = { text };
    this.#wish = wish;
    this.#isOwed = true;
    clearTimeout(this.#patience);
    this.#patience = setTimeout(() => {
      if (this.#wish !== wish) return;
      this.#line.count();
      void this.say(text);
    }, this.#patienceMs);
    return () => this.#wish === wish;
  }

  #forgetWish(): void {
    clearTimeout(this.#patience);
    this.#wish = undefined;
  }

  #hangUp(): void {
    this.#isOwed = false;
    this.#line.hangUp();
  }

  /** Forgets the answer; a line that has heard some of it goes with it. */
  #drop(): void {
    const answer = this.#answer;
    if (!answer) return;
    this.#forget(answer);
    if (answer.isDelivered && !answer.isTaken) this.#hangUp();
  }

  #forget(answer: SpokenAnswer): void {
    answer.close();
    if (this.#answer !== answer) return;
    this.#answer = undefined;
    clearTimeout(this.#patience);
    this.#set({ status: "idle", heard: "" });
  }

  async #deliver(answer: SpokenAnswer): Promise<void> {
    const isWanted = () => this.#answer === answer && !answer.isTaken;
    while (isWanted() && this.#isLive()) {
      try {
        const client = await this.#line.connect();
        if (!isWanted()) return;
        this.#isOwed = true;
        answer.deliverTo(client);
        return;
      } catch {
        await pause(REFUSED_PAUSE_MS);
      }
    }
    if (isWanted() && answer.isCommitted) void this.#write(answer);
  }

  /** Nothing more is to be said; now it is the cloud's turn. */
  #await(answer: SpokenAnswer): void {
    this.#set({ status: "transcribing" });
    clearTimeout(this.#patience);
    this.#patience = setTimeout(() => {
      if (this.#answer !== answer || answer.isTaken) return;
      this.#line.count();
      this.#hangUp();
      this.#rescue(answer);
    }, this.#patienceMs);
  }

  #understand(text: string, isFinal: boolean): void {
    const answer = this.#answer;
    if (!answer || answer.isTaken || answer.words !== undefined) return;
    this.#set({ heard: text });
    if (!isFinal) return;
    answer.close();
    answer.words = text.trim();
    answer.transcript.resolve(answer.words);
    if (answer.words) return this.#await(answer);
    this.#drop();
    this.#set({ trouble: "nothingHeard" });
  }

  /** An answer that the cloud's voice has left lying. */
  #rescue(answer: SpokenAnswer): void {
    if (answer.words) void this.#judge(answer, answer.words);
    else void this.#write(answer);
  }

  async #judge(answer: SpokenAnswer, words: string): Promise<void> {
    answer.isTaken = true;
    const next = await this.#talk.tell(words);
    if (this.#answer !== answer) return;
    this.#forget(answer);
    if (next) void this.say(next.prompt);
  }

  /** Has the recording written down, for the user to send. */
  async #write(answer: SpokenAnswer): Promise<void> {
    if (answer.isTaken && this.#unwritten !== answer) return;
    answer.isTaken = true;
    this.#unwritten = undefined;
    this.#set({ trouble: undefined });
    try {
      const { text } = await transcribeChatAudio({ blob: answer.recording(), filename: "answer.wav" });
      if (this.#isHere) this.#talk.keep(text);
    } catch (error) {
      const isSilence = error instanceof NothingSaidError;
      if (!isSilence) this.#unwritten = answer;
      if (this.#isHere) this.#set({ trouble: isSilence ? "nothingHeard" : "notWritten" });
    }
    this.#forget(answer);
  }

  /** Each answer is saved once, on the question to which it was given. */
  async #take(calls: VoiceToolCall[]): Promise<void> {
    const fresh = calls.filter(({ callId, name }) => name === SAVE_TOOL_NAME && !this.#handled.has(callId));
    for (const { callId } of fresh) this.#handled.add(callId);
    const answer = this.#answer;
    const last = fresh.at(-1);
    const { client } = this.#line;
    if (!last || !answer || answer.isTaken || answer.step !== this.#talk.context()?.question) return;
    answer.isTaken = true;
    answer.close();
    clearTimeout(this.#patience);
    this.#set({ status: "transcribing" });
    const said = await waitAtMost(TRANSCRIPT_MS, answer.transcript.promise, "");
    if (this.#answer !== answer) return;
    const update = this.#talk.accept(merged(fresh), said);
    // A model may save what nobody has said.
    const next = await (update ? this.#talk.save(update, said) : said ? this.#talk.tell(said) : undefined);
    if (this.#answer !== answer) return;
    this.#forget(answer);
    if (!next) {
      // Its words wait in the field; without words they are still to be written.
      this.#hangUp();
      if (said) return undefined;
      this.#unwritten = answer;
      return this.#write(answer);
    }
    const context = this.#talk.context();
    if (!context) return undefined;
    const { question, prompt } = context;
    if (!client || client !== this.#line.client) return this.say(prompt);
    this.#sound.stop();
    this.#expect(prompt);
    this.#line.instruct();
    client.answerTool(last.callId, { question, prompt });
    return undefined;
  }

  #beginSound(): void {
    this.#forgetWish();
    this.#answer?.close();
    if (this.#now.isOn) this.#sound.begin();
  }

  /** In its own words. Those that leave out the question don't replace it. */
  #describe(text: string, isFinal: boolean): void {
    if (!this.#isOwed) return;
    const answer = this.#answer;
    const isQuestion = /[?？]/.test(text);
    // Whoever has asked nothing more has taken leave, in whatever language.
    if (answer && !answer.isTaken && answer.step === "workFocus")
      answer.isLast ||= guideHasStartInstruction(text) || (isFinal && !isQuestion);
    const isWhole = !isFinal || isQuestion || this.#talk.context()?.question === "done";
    this.#set({ caption: isWhole && !answer?.isLast ? text : undefined });
  }

  #endResponse(): void {
    if (!this.#sound.isWhole) return;
    this.#line.trust();
    const answer = this.#answer;
    if (!answer) this.#isOwed = false;
    else if (answer.words && !answer.isTaken)
      void (answer.isLast ? this.#judge(answer, answer.words) : this.#miss(answer));
  }

  /** It has spoken without saving anything, so it has asked once more. The second time the question is let go. */
  async #miss(answer: SpokenAnswer): Promise<void> {
    this.#forget(answer);
    const update = this.#talk.miss();
    const next = update && (await this.#talk.save(update, ""));
    if (next) void this.say(next.prompt);
  }

  /** The line has died. What the user has said goes over the next one, or is judged without it. */
  #lose(reason: VoiceCloseReason): void {
    const isCutShort = this.#now.isSpeaking && !this.#sound.isWhole;
    this.#isOwed = false;
    this.#sound.stop();
    this.#set({ caption: undefined });
    if (reason === "scope_changed") return this.#drop();
    this.#line.count();
    const [answer, wish] = [this.#answer, this.#wish];
    if (answer && !answer.isTaken) {
      answer.deliverTo(undefined);
      if (answer.words) this.#rescue(answer);
      else void this.#deliver(answer);
    } else if (wish) void this.say(wish.text);
    else if (isCutShort && !answer) void this.say(this.#talk.context()?.prompt ?? "");
    return undefined;
  }
}

const merged = (calls: readonly VoiceToolCall[]): GuideProfileUpdate => {
  const updates = calls.flatMap((call) => parseUpdate(call.arguments) ?? []);
  const skipped = questionsIn(updates.flatMap((update) => update.skipped ?? []));
  return { ...Object.assign({}, ...updates), skipped };
};

function troubleOf(error: unknown): VoiceTrouble {
  const name = error instanceof Error ? error.name : "";
  if (name === "NotAllowedError" || name === "SecurityError") return "denied";
  return name === "NotFoundError" ? "noMicrophone" : "failed";
}
