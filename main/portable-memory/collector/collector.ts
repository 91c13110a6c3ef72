import type { Desktop, KeyEvent, Keys, OtherWindow } from "#platform/desktop/desktop.ts";
import { capabilities, type Capabilities, type CaptureLine, normalizeCapture } from "#shared/memory/capture.ts";
import { EMPTY_EXCLUSIONS, type Exclusions, shouldRecordEvent } from "#shared/memory/exclusions.ts";
import type { SilentApp } from "#shared/memory/snapshot.ts";
import { redactConnectorSecretText } from "#shared/redact-secrets.ts";
import { Scope } from "#shared/scope.ts";
import { createHotkeyDetector, defaultHotkeyPlan, type Modifiers } from "../hotkeys.ts";
import { deleteDayEvents, deleteDayFile } from "../journal/delete-events.ts";
import type { JournalEvent, NewEvent } from "../journal/event.ts";
import { localFileFailureCode } from "../journal/failure-codes.ts";
import { JournalWriter } from "../journal/journal-writer.ts";
import { dayOf } from "../journal/places.ts";
import { isWechat, runWechatAttribution } from "../sensor/chat-window/attribute.ts";
import { canReadPictures, PictureReader } from "../sensor/picture-reader.ts";
import { isTerminal, TerminalWatch } from "../sensor/terminals.ts";
import { applicationOf, type Place, Whereabouts } from "../sensor/whereabouts.ts";
import { isCopyCombo, isEnter, isPasteCombo, isRightAlt, isTab, modifierOf, textOfKey } from "./key-texts.ts";
import type { CollectorStatus, FromCollector, ToCollector } from "./messages.ts";
import { Committing } from "./committing.ts";
import { Copying } from "./copying.ts";
import { pause } from "./pause.ts";
import { Reading } from "./reading.ts";
import { Typing } from "./typing.ts";

type Start = Extract<ToCollector, { type: "start" }>;

const ENGINE = "ncnn-ppocrv5-mobile";
/** A window is asked where its keys go when it doesn't tell by itself. */
const SETTLED_WITHIN = 2000;

/** A key that is held down says so again and again. One that went up while the computer slept is never heard. */
const HELD_FOR = 30_000;
const MOST_SILENT = 5;
/** They tell what they show when they are started so. */
const CHROMIUMS = /(?:^|[\\/])(?:chromium|chrome|google-chrome|msedge|microsoft-edge|brave|vivaldi|opera)[^\\/]*$/i;

const NO_MODIFIERS: Modifiers = { ctrl: false, shift: false, alt: false, meta: false };

type Options = {
  desktop: Desktop;
  post: (message: FromCollector) => void;
  /** Milliseconds that no clock change touches. */
  now?: () => number;
  platform?: NodeJS.Platform;
  terminals?: Pick<TerminalWatch, "key" | "visit" | "end">;
  /** Whether a process belongs to this application. */
  isOwn?: (pid: number) => Promise<boolean>;
  reader?: PictureReader;
  readsPictures?: boolean;
};

/**
 * Writes down what the user does, for one account. It alone writes to the account's journal as long as it lives; the host
 * tells it what the user allows.
 */
export class Collector {
  readonly #options: Required<Options>;
  readonly #whereabouts: Whereabouts;
  readonly #typing: Typing;
  readonly #copying: Copying;
  readonly #committing: Committing;
  readonly #reading: Reading;
  #writer: JournalWriter | undefined;
  #folder = "";
  #status: CollectorStatus = "disabled";
  #isWanted = false;
  #isPaused = false;
  #revision = 0;
  #capture = normalizeCapture({});
  #exclusions: Exclusions = EMPTY_EXCLUSIONS;
  #isAway = false;
  #hotkeys = createHotkeyDetector(defaultHotkeyPlan("linux"));
  #modifiers = { ...NO_MODIFIERS };
  #lastKeyAt = -Infinity;
  #hook: Scope | undefined;
  #dropped: Partial<Record<CaptureLine, number>> = {};
  readonly #silent = new Map<string, SilentApp>();

  constructor({ now = () => performance.now(), platform = process.platform, ...options }: Options) {
    const reader = options.reader ?? new PictureReader();
    this.#options = {
      now,
      platform,
      terminals: new TerminalWatch(now),
      isOwn: async () => false,
      reader,
      readsPictures: canReadPictures(platform, process.arch),
      ...options,
    };
    this.#whereabouts = new Whereabouts({
      desktop: options.desktop,
      now,
      isAllowed: (place) => this.#mayRecord(place),
      onWindow: (window) => {
        this.#typing.flush();
        if (window && isTerminal(window.program)) this.#options.terminals.visit(window.pid);
      },
      onTold: (window, isTelling) => void this.#heardOf(window, isTelling),
      onMoved: () => {
        this.#reading.arm();
        if (this.#whereabouts.place?.isWriting && this.#capture.windowText) this.#committing.arrived();
      },
    });
    this.#typing = new Typing({
      whereabouts: this.#whereabouts,
      now,
      write: (event) => void this.#append(event),
      dropped: (line, many) => this.#countDropped(line, many),
      ending: () => {
        if (this.#committing.end()) this.#reading.wrote();
      },
    });
    this.#committing = new Committing({
      typing: this.#typing,
      now,
      field: async () => {
        const { place } = this.#whereabouts;
        return place?.isWriting ? options.desktop.texts?.written(place.window) : undefined;
      },
    });
    const { desktop } = options;
    this.#copying = new Copying({
      clipboard: desktop.clipboard,
      typing: this.#typing,
      now,
      readPicture: async (png) => {
        const read = await reader.read({ png });
        return read?.text.trim()
          ? { type: "ocr", text: read.text, meta: { src: "clip", engine: ENGINE, ms: read.ms } }
          : undefined;
      },
    });
    this.#reading = new Reading({
      desktop,
      whereabouts: this.#whereabouts,
      now,
      reader,
      engine: ENGINE,
      capture: () => this.#capture,
      isBusy: () => this.#typing.isUnderWay || (this.#writer?.pendingCount ?? 0) > 0,
      isOwn: this.#options.isOwn,
      attribute: ({ app }) => (isWechat(app) ? runWechatAttribution : undefined),
      write: async (event) => (await this.#append(event)) !== undefined,
    });
  }

  async handle(message: ToCollector): Promise<void> {
    switch (message.type) {
      case "start":
        return this.#start(message);
      case "privacy":
        this.#revision = message.revision;
        return this.#pause(message.isPaused);
      case "capture":
        this.#capture = message.capture;
        this.#dropAll();
        this.#reading.forget();
        return this.beat();
      case "exclusions":
        this.#exclusions = message.exclusions;
        return;
      case "hotkeys":
        this.#hotkeys = createHotkeyDetector(message.hotkeys);
        return;
      case "away":
        return this.#awayIs(message.isAway);
      case "stop":
        return this.#stop(message.revision);
      case "delete":
        return this.#delete(message);
    }
  }

  /** To be called every few seconds. The host takes a collector that is silent for dead. */
  beat(): void {
    const writer = this.#writer;
    this.#options.post({
      type: "heartbeat",
      status: writer?.isInTrouble ? "degraded" : this.#status,
      capabilities: this.#capabilities(),
      revision: this.#revision,
      todayCount: writer?.todayEventCount ?? 0,
      journalDropped: writer?.droppedCount ?? 0,
      isJournalStuck: writer?.isInTrouble ?? false,
      captureDropped: { ...this.#dropped },
      silentApps: [...this.#silent.values()],
    });
  }

  async #heardOf(window: OtherWindow, isTelling: boolean): Promise<void> {
    const name = applicationOf(window);
    const wasSilent = this.#silent.delete(name);
    if (!isTelling && !(await this.#options.isOwn(window.pid)) && shouldRecordEvent(name, "", this.#exclusions)) {
      const [oldest] = this.#silent.keys();
      if (this.#silent.size >= MOST_SILENT && oldest !== undefined) this.#silent.delete(oldest);
      this.#silent.set(name, { name, isBrowser: CHROMIUMS.test(window.program), program: window.program });
    }
    if (wasSilent === isTelling) this.beat();
  }

  async #start({ folder, isPaused, revision, capture, exclusions, hotkeys, isAway }: Start): Promise<void> {
    this.#folder = folder;
    this.#isWanted = true;
    this.#isPaused = isPaused;
    this.#revision = revision;
    this.#capture = capture;
    this.#exclusions = exclusions;
    this.#isAway = isAway;
    this.#hotkeys = createHotkeyDetector(hotkeys);
    if (!this.#writer) {
      const writer = new JournalWriter(folder, { onTrouble: () => this.beat() });
      await writer.init();
      this.#writer = writer;
      // A stop may have come meanwhile.
      if (!this.#isWanted) return;
    }
    this.#startHook();
    await this.#pause(this.#isPaused);
  }

  #record(): void {
    if (this.#status === "recording") return;
    this.#status = "recording";
    this.#whereabouts.start();
    this.#reading.isAllowed(!this.#isAway);
  }

  async #pause(isPaused: boolean, isByHotkey = false): Promise<void> {
    this.#isPaused = isPaused;
    if (!this.#writer || !this.#isWanted) return;
    const wasRecording = this.#status === "recording";
    if (isPaused) {
      this.#status = "paused";
      this.#committing.drop();
      this.#typing.drop();
      this.#reading.isAllowed(false);
    } else this.#record();
    if (isByHotkey) this.#options.post({ type: "toggled", isPaused, revision: this.#revision });
    this.beat();
    if (isPaused !== wasRecording) return;
    const marker = { type: "privacy", app: "", title: "", text: isPaused ? "on" : "off" };
    if (isByHotkey) await this.#append({ ...marker, device_mono: this.#options.now() });
    if (!isPaused) return;
    // What was typed before belongs to the journal, once it is certain where it went.
    await this.#typing.settled;
    if (this.#isPaused) this.#whereabouts.stop();
  }

  async #stop(revision: number | undefined): Promise<void> {
    this.#isWanted = false;
    this.#status = "disabled";
    this.#committing.drop();
    this.#typing.drop();
    this.#reading.isAllowed(false);
    this.#hook?.end();
    this.#hook = undefined;
    await this.#typing.settled;
    this.#whereabouts.stop();
    const isWritten = await (this.#writer?.drain() ?? Promise.resolve()).then(
      () => true,
      () => false,
    );
    this.#options.post({ type: "stopped", revision, isWritten });
  }

  async #awayIs(isAway: boolean): Promise<void> {
    const wasAway = this.#isAway;
    this.#isAway = isAway;
    this.#reading.isAllowed(!isAway && this.#status === "recording");
    if (!isAway || wasAway) return;
    this.#dropAll();
    this.#modifiers = { ...NO_MODIFIERS };
  }

  #dropAll(): void {
    this.#committing.drop();
    this.#typing.dropAll();
  }

  async #delete({ id, day, seqs, isWholeDay }: Extract<ToCollector, { type: "delete" }>): Promise<void> {
    const folder = this.#folder;
    const work = () => (isWholeDay ? deleteDayFile(folder, day) : deleteDayEvents(folder, day, seqs));
    try {
      if (!this.#writer) throw new Error("file-job-failed");
      this.#options.post({ type: "deleted", id, removed: await this.#writer.between(work) });
    } catch (error) {
      this.#options.post({ type: "deleted", id, removed: 0, error: localFileFailureCode(error, "file-job-failed") });
    }
    this.beat();
  }

  #startHook(): void {
    const { keys } = this.#options.desktop;
    if (!keys || this.#hook) return;
    const hook = new Scope();
    this.#hook = hook;
    const failed = () => {
      if (hook.ended) return;
      this.#hook = undefined;
      this.#options.post({ type: "log", code: "hook-failed" });
      this.beat();
    };
    const hear: Parameters<Keys["start"]>[0] = (event) => {
      if ("code" in event) this.#key(event);
      else if (event.kind === "click") this.#whereabouts.mayLeaveField();
      else this.#reading.scrolled();
    };
    hook.add(keys.start(hear, failed));
    this.#options.post({ type: "log", code: "hook-started" });
  }

  #key({ kind, code, text }: KeyEvent): void {
    // A locked screen takes the keyboard, and still every key is heard here.
    if (this.#isAway) return;
    const now = this.#options.now();
    if (now - this.#lastKeyAt > HELD_FOR) this.#modifiers = { ...NO_MODIFIERS };
    this.#lastKeyAt = now;
    const modifier = modifierOf(code);
    if (kind === "up") {
      this.#hotkeys.keyup(code);
      if (modifier) this.#modifiers[modifier] = false;
      return;
    }
    if (modifier) {
      // It writes further letters on many keyboards, and is no modifier there.
      if (!isRightAlt(code)) this.#modifiers[modifier] = true;
      return;
    }
    const modifiers = { ...this.#modifiers };
    const intent = this.#hotkeys.keydown(code, modifiers);
    if (intent === "pause-toggle") void this.#pause(!this.#isPaused, true);
    if (intent === "explicit-capture") void this.#keep();
    if (intent || this.#status !== "recording") return;
    this.#reading.typed();
    this.#type(code, modifiers, text);
  }

  #type(code: number, modifiers: Modifiers, written: string | undefined): void {
    const { platform, desktop } = this.#options;
    // Without the word of the window nobody knows what is a password.
    if (!desktop.texts) return;
    const { keyboard, clipboard, clipboardImageOcr, windowText } = this.#capture;
    const wants = { text: clipboard, picture: clipboardImageOcr };
    if (isCopyCombo(code, modifiers, platform)) {
      if (clipboard || clipboardImageOcr) this.#copying.copied(wants);
      return;
    }
    if (isPasteCombo(code, modifiers, platform)) {
      this.#committing.interrupt();
      if (clipboard || clipboardImageOcr) this.#copying.pasted(wants);
      return;
    }
    if (!keyboard && !windowText) return;
    // On a Mac this key writes further letters.
    const isLetter = platform === "darwin" && written !== undefined;
    const text = textOfKey(code, { ...modifiers, alt: modifiers.alt && !isLetter }, written);
    if (isTab(code) || isEnter(code)) this.#whereabouts.mayLeaveField();
    const { front } = this.#whereabouts;
    const line = front && this.#options.terminals.key(front.pid, isEnter(code), isTerminal(front.program));
    if (!text) return;
    if (keyboard) this.#typing.add(text, line);
    else this.#typing.touch();
    if (!windowText) return;
    this.#committing.key(text);
    if (isEnter(code) && this.#committing.isDoubtful) void this.#reading.sent().catch(() => {});
  }

  /** The user's own wish, so it holds during a pause, and whatever else is switched off. */
  async #keep(): Promise<void> {
    if (!this.#writer || !this.#isWanted || !this.#options.desktop.texts) return;
    if (this.#isPaused) {
      this.#whereabouts.start();
      for (let waited = 0; this.#whereabouts.isUnsettled && waited < SETTLED_WITHIN; waited += 50) await pause(50);
    }
    this.#copying.kept();
    await this.#typing.settled;
    if (this.#status !== "recording") this.#whereabouts.stop();
  }

  #mayRecord({ app, title, wholeName }: Place): boolean {
    return shouldRecordEvent(app, `${title}\n${wholeName}`, this.#exclusions);
  }

  async #append(event: NewEvent): Promise<JournalEvent | undefined> {
    const writer = this.#writer;
    if (!writer) return undefined;
    try {
      const written = await writer.append({
        ...event,
        title: redactConnectorSecretText(event.title),
        text: redactConnectorSecretText(event.text),
      });
      this.#options.post({ type: "event", day: dayOf(written.ts), todayCount: writer.todayEventCount });
      return written;
    } catch {
      this.#options.post({ type: "log", code: "journal-append-failed" });
      return undefined;
    }
  }

  #countDropped(line: CaptureLine, many = 1): void {
    this.#dropped[line] = (this.#dropped[line] ?? 0) + many;
  }

  #capabilities(): Capabilities {
    const { desktop } = this.#options;
    const hasTexts = desktop.texts !== undefined;
    return capabilities({
      enabled: this.#isWanted,
      paused: this.#isPaused,
      nativeLoaded: hasTexts,
      hookAvailable: this.#hook !== undefined && hasTexts,
      accessibility: hasTexts,
      identityAllowed: this.#whereabouts.place !== undefined,
      secureInputActive: this.#whereabouts.isSecret,
      screenPermission: desktop.pictures !== undefined,
      ocrAvailable: this.#options.readsPictures,
      capture: this.#capture,
      unsupported: desktop.keys ? [] : ["keyboard", "clipboard", "windowText", "screenOcr"],
    });
  }
}
