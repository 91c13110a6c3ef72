import { randomUUID } from "node:crypto";
import type { WebSocket } from "ws";
import type { Language } from "#shared/languages.ts";
import { constant, filledText, isRecord, list, plainRecord, readJson, record, text } from "#shared/readers.ts";
import type { World } from "../../world.ts";
import { speak, SPOKEN_RATE } from "./speaker.ts";
import { spokenLanguage } from "./spoken-language.ts";

/** What goes wrong with the voice of a cloud, until it is set back. */
export class VoiceTrouble {
  /** So many sockets are refused. */
  refusals = 0;
  /** It takes a session and never says so. */
  isSilent = false;
  /** Milliseconds by which sound comes late, at random up to this. */
  jitter = 0;
  /** How often it says that an answer is complete. */
  completions = 1;
  /** Milliseconds by which completions and saved answers come late. */
  delay = 0;
  /** It hears, and neither saves nor speaks. */
  isDeaf = false;
  /** It saves what nobody has asked for, and that twice. */
  savesNonsense = false;
  /** It takes the last answer for the end of the talk, and saves nothing. */
  closesWith: string | undefined;
  /** The line dies after so much heard or spoken sound, once. */
  dropsAfter: number | undefined;
  /** It begins with a message of that length. */
  flood = 0;
  /** So many times as fast as somebody speaks. */
  haste = 1;
  /** How its words sound. */
  speak = speak;
}

/** What it hears and says has one form only. */
const isSession = (value: unknown): boolean => readSession(value) !== undefined;
const readSession = record({
  model: filledText(100),
  instructions: text(),
  audio: record({
    input: record({ format: record({ type: constant("pcm"), rate: constant(16_000) }) }),
    output: record({ format: record({ type: constant("pcm_s16le"), rate: constant(24_000) }), voice: filledText(100) }),
  }),
  tools: list(plainRecord),
});

/** All talks with a cloud. */
export type Voice = {
  trouble: VoiceTrouble;
  sessions: VoiceSession[];
  /** How many go on now. */
  open: number;
  /** It has said that it is simulated. */
  hasToldNote: boolean;
};

const HEARD_RATE = 16_000;
const AHEAD_MS = 500;
const CHUNK_MS = 100;
const SILENCE_MS = 900;
/** Somebody who says nothing at all. */
const PATIENCE_MS = 8000;
const LOUD = 500;

const NOTES: Record<Language, string> = {
  en: "This is a simulated cloud. It hears you, but it knows no words, so I take the first suggestion.",
  "zh-CN": "这是模拟的云。它能听见声音，但听不懂内容，所以我按第一个建议记下了。",
  "zh-TW": "這是模擬的雲端。它聽得見聲音，但聽不懂內容，所以我照第一個建議記下了。",
  de: "Das ist eine simulierte Cloud. Sie hört dich, kennt aber keine Wörter, also nehme ich den ersten Vorschlag.",
  es: "Esta es una nube simulada. Te oye, pero no entiende palabras, así que tomo la primera sugerencia.",
  fr: "Ceci est un cloud simulé. Il vous entend, mais ne connaît aucun mot : je prends donc la première suggestion.",
  it: "Questo è un cloud simulato. Ti sente, ma non conosce parole, quindi prendo il primo suggerimento.",
  ja: "これは模擬のクラウドです。声は聞こえますが、言葉はわからないので、最初の候補を選びました。",
  ko: "이것은 모의 클라우드예요. 소리는 들리지만 말은 알아듣지 못해서 첫 번째 제안을 골랐어요.",
};

/** One talk over one socket. It can't understand words: somebody who speaks has said the first suggested answer. */
export class VoiceSession {
  /** All that was heard, as it came. */
  readonly heard: Buffer[] = [];
  readonly #socket: WebSocket;
  readonly #world: World;
  readonly #trouble: VoiceTrouble;
  readonly #voice: Voice;
  #instructions = "";
  #silence = 0;
  #hasSpoken = false;
  #isCreated = false;
  /** Raised by whatever cuts in. */
  #line = 0;

  constructor(socket: WebSocket, world: World, voice: Voice) {
    this.#socket = socket;
    this.#world = world;
    this.#voice = voice;
    this.#trouble = voice.trouble;
  }

  take(text: string): void {
    const message = readJson(text, (value) => (isRecord(value) ? value : undefined));
    const said = (field: string, from: unknown = message) => {
      const value = isRecord(from) ? from[field] : undefined;
      return typeof value === "string" ? value : "";
    };
    switch (message?.["type"]) {
      case "session.create": {
        this.#instructions = said("instructions", message["session"]);
        if (this.#trouble.flood) this.#tell("session.note", { text: "x".repeat(this.#trouble.flood) });
        if (!isSession(message["session"])) return this.#tell("error", { error: { code: "invalid_session" } });
        if (this.#trouble.isSilent || this.#isCreated) return;
        this.#isCreated = true;
        return this.#tell("session.created");
      }
      case "session.instructions":
        this.#instructions = said("text");
        return undefined;
      case "session.close":
        this.#tell("session.closed");
        return this.#socket.close();
      case "input.mute":
        this.#forget();
        return undefined;
      case "input.audio":
        return this.#hear(Buffer.from(said("audio"), "base64"));
      case "input.commit":
        return this.#commit();
      case "input.text":
        this.#forget();
        return undefined;
      case "line.speak":
        void this.#say(said("text"), true);
        return undefined;
      case "tool.result": {
        const prompt = said("prompt", message["result"]);
        if (prompt) void this.#say(this.#withNote(prompt), false);
        return undefined;
      }
      default:
        return this.#tell("error", { error: { code: "unknown_message" } });
    }
  }

  end(): void {
    this.#line++;
  }

  #forget(): void {
    this.#silence = 0;
    this.#hasSpoken = false;
  }

  #hear(sound: Buffer): void {
    this.heard.push(sound);
    if (this.#dies(sound.length)) return;
    const samples = Math.floor(sound.length / 2);
    let power = 0;
    for (let at = 0; at < samples; at++) power += sound.readInt16LE(at * 2) ** 2;
    const isLoud = Math.sqrt(power / Math.max(1, samples)) > LOUD;
    this.#hasSpoken ||= isLoud;
    this.#silence = isLoud ? 0 : this.#silence + (samples / HEARD_RATE) * 1000;
    if (this.#silence >= (this.#hasSpoken ? SILENCE_MS : PATIENCE_MS)) this.#commit();
  }

  #commit(): void {
    const hasSpoken = this.#hasSpoken;
    this.#forget();
    this.#line++;
    const answer = /^suggested answers: ([^|\n]+)/m.exec(this.#instructions)?.[1]?.trim() ?? "Yes";
    const transcript = hasSpoken ? answer : "";
    if (this.#trouble.isDeaf) return;
    this.#later(() => {
      const name = "conversation.item.input_audio_transcription";
      if (transcript) this.#tell(`${name}.delta`, { delta: transcript });
      this.#tell(`${name}.completed`, { transcript });
      if (!transcript) return;
      const question = /^question: (\w+)/m.exec(this.#instructions)?.[1] ?? "occupation";
      const { closesWith } = this.#trouble;
      if (closesWith && question === "workFocus") return void this.#say(closesWith, false);
      const call = (given: object) => ({
        call_id: randomUUID(),
        name: "save_profile",
        arguments: JSON.stringify(given),
      });
      const items = this.#trouble.savesNonsense
        ? [call({ [question === "workFocus" ? "occupation" : "workFocus"]: "Nonsense" }), call({ [question]: [1, 2] })]
        : [call({ [question]: answer })];
      for (let times = 0; times < Math.max(1, this.#trouble.completions); times++)
        this.#tell("response.function_call_arguments.done", { items });
      this.#complete();
    });
  }

  #later(work: () => void): void {
    if (!this.#trouble.delay) return work();
    this.#world.at(this.#world.now() + this.#trouble.delay, work);
  }

  #complete(): void {
    for (let times = 0; times < this.#trouble.completions; times++) this.#tell("response.done");
  }

  #withNote(prompt: string): string {
    if (this.#voice.hasToldNote) return prompt;
    this.#voice.hasToldNote = true;
    return `${NOTES[spokenLanguage(prompt)]}\n${prompt}`;
  }

  /** Sentence by sentence, so that the first is heard while the others are made; half a second ahead of the ear. */
  async #say(text: string, isPrescribed: boolean): Promise<void> {
    const line = ++this.#line;
    const isOver = () => line !== this.#line || this.#socket.readyState !== this.#socket.OPEN;
    const sentences = text.match(/[^.!?。！？\n]+[.!?。！？\n]*/g) ?? [];
    const type = {
      tts_type: isPrescribed ? "chat_tts_text" : "chat",
      ...(isPrescribed && { question_id: randomUUID() }),
    };
    const language = spokenLanguage(text);
    let begun = 0;
    let sent = 0;
    for (const sentence of sentences) {
      const sound = await this.#trouble.speak(sentence, language);
      if (isOver()) return;
      if (!begun) {
        begun = this.#world.now();
        this.#tell("response.output_audio.started", type);
      }
      if (!isPrescribed) this.#tell("response.output_text.delta", { delta: sentence });
      // A pause in the making is one in the talk, too.
      sent = Math.max(sent, (this.#world.now() - begun) * this.#trouble.haste);
      const length = (CHUNK_MS * SPOKEN_RATE) / 1000;
      for (let at = 0; at < sound.length; at += length) {
        const chunk = sound.subarray(at, at + length);
        const { haste, jitter } = this.#trouble;
        const early = begun + (sent - AHEAD_MS) / haste - this.#world.now() + Math.random() * jitter;
        if (early > 0) await this.#wait(early);
        if (isOver() || this.#dies(chunk.byteLength)) return;
        const bytes = Buffer.from(chunk.buffer, chunk.byteOffset, chunk.byteLength);
        this.#tell("response.output_audio.delta", { delta: bytes.toString("base64") });
        sent += CHUNK_MS;
      }
    }
    if (!isPrescribed) this.#tell("response.output_text.done", { text });
    this.#tell("response.output_audio.done");
    this.#later(() => this.#complete());
  }

  #wait = (milliseconds: number): Promise<void> =>
    new Promise((resolve) => void this.#world.at(this.#world.now() + milliseconds, resolve));

  #dies(bytes: number): boolean {
    if (this.#trouble.dropsAfter === undefined) return false;
    this.#trouble.dropsAfter -= bytes;
    if (this.#trouble.dropsAfter > 0) return false;
    this.#trouble.dropsAfter = undefined;
    this.#socket.terminate();
    return true;
  }

  #tell(type: string, fields: object = {}): void {
    if (this.#socket.readyState === this.#socket.OPEN) this.#socket.send(JSON.stringify({ type, ...fields }));
  }
}
