import { execFile, spawn } from "node:child_process";
import { readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { promisify } from "node:util";
import { Listeners } from "#shared/listeners.ts";
import { InTurn } from "#shared/in-turn.ts";
import { hasProgram } from "../find-program.ts";
import type { ComputerSound } from "../services.ts";
import type { Log, Off } from "../shell.ts";
import { renewBrowserSound } from "./browser-sound.ts";

const run = promisify(execFile);
/** A sound server that stands still mustn't keep a recording from starting. */
const PATIENCE = 5000;
const LOOK_AGAIN_MS = 1000;
/** Its words are read here. */
const inEnglish = () => ({ ...process.env, LC_ALL: "C" });

const pactl = async (...given: string[]): Promise<string> =>
  (await run("pactl", given, { timeout: PATIENCE, env: inEnglish(), maxBuffer: 10_000_000 })).stdout.trim();

const isServerThere = (): Promise<boolean> =>
  pactl("get-default-sink").then(
    () => true,
    () => false,
  );

/**
 * What the speaker plays, as an input beside the microphones. The browser leaves out the inputs that the sound server
 * itself has for this, but not a copy of one.
 */
export function computerSound(folder: string, log: Log): ComputerSound | undefined {
  if (!hasProgram("pactl")) return undefined;
  const mark = join(folder, "computer-sound");
  const name = `Computer_sound_${process.pid}`;
  const forgotten = unloadLeftOver(mark).catch((error: unknown) =>
    log("warning", "[sound] an input of an earlier run stays", error),
  );
  const inTurn = new InTurn();
  let users = 0;
  let input: SpeakerCopy | undefined;

  return {
    isThere: isServerThere,
    begin: (changed) =>
      inTurn.run("", async () => {
        await forgotten;
        if (!input) {
          await writeFile(mark, name);
          input = await SpeakerCopy.load(name, log);
        }
        users++;
        const off = input.onNew(changed);
        let ended = false;
        return {
          input: name,
          end: () =>
            inTurn.run("", async () => {
              if (ended) return;
              ended = true;
              off();
              if (--users) return;
              const last = input;
              input = undefined;
              await last?.unload();
              await rm(mark, { force: true });
            }),
        };
      }),
  };
}

/** The sound server keeps what a killed application has loaded. */
async function unloadLeftOver(mark: string): Promise<void> {
  const name = await readFile(mark, "utf8").catch(() => "");
  if (!name) return;
  for (const line of (await pactl("list", "short", "modules")).split("\n")) {
    const [module = "", , given = ""] = line.split("\t");
    if (given.split(" ").includes(`source_name=${name}`)) await pactl("unload-module", module);
  }
  await rm(mark, { force: true });
}

class SpeakerCopy {
  readonly #name: string;
  readonly #log: Log;
  readonly #listeners = new Listeners();
  readonly #inTurn = new InTurn();
  #module: string;
  #speaker: string;
  /** By its number, whether a program that listens began with this input. */
  readonly #listening = new Map<string, boolean>();
  #ended = false;
  #stopWatching: Off = () => {};

  private constructor(name: string, log: Log, module: string, speaker: string) {
    this.#name = name;
    this.#log = log;
    this.#module = module;
    this.#speaker = speaker;
  }

  static async load(name: string, log: Log): Promise<SpeakerCopy> {
    const speaker = await pactl("get-default-sink");
    const copy = new SpeakerCopy(name, log, await loadCopy(name, speaker), speaker);
    copy.#watch();
    return copy;
  }

  /** Hears that the input was lost and is there again. */
  onNew(listener: () => void): Off {
    return this.#listeners.add(listener);
  }

  async unload(): Promise<void> {
    this.#ended = true;
    this.#stopWatching();
    await this.#inTurn.run("", () => pactl("unload-module", this.#module)).catch(() => {});
  }

  #watch(): void {
    const events = spawn("pactl", ["subscribe"], { stdio: ["ignore", "pipe", "ignore"], env: inEnglish() });
    this.#stopWatching = () => void events.kill();
    events.on("error", (error) => this.#log("warning", "[sound] changes of the speaker aren't noticed", error));
    events.on("exit", () => void this.#waitForServer());
    // "server" tells of another speaker, "sink" of one that was pulled out.
    events.stdout.setEncoding("utf8").on("data", (news: string) => {
      if (/ on (server|sink|source|module|source-output) /.test(news)) void this.#inTurn.run("", () => this.#follow());
    });
  }

  /** It begins again by itself after a failure or an update, and then knows nothing of this input. */
  async #waitForServer(): Promise<void> {
    if (this.#ended) return;
    this.#log("warning", "[sound] the sound server has ended, and with it the computer's sound until it is back");
    this.#stopWatching = () => {};
    while (!(await isServerThere())) {
      await pause(LOOK_AGAIN_MS);
      if (this.#ended) return;
    }
    this.#listening.clear();
    this.#watch();
    await this.#inTurn.run("", () => this.#follow());
    await renewBrowserSound().catch((error: unknown) =>
      this.#log("warning", "[sound] the browser may not hear the new sound server", error),
    );
  }

  async #follow(): Promise<void> {
    if (this.#ended) return;
    try {
      const [speaker, modules] = await Promise.all([pactl("get-default-sink"), pactl("list", "short", "modules")]);
      // Another server has other modules under the same numbers.
      const isOurs = (line: string) => line.startsWith(`${this.#module}\t`) && line.includes(`=${this.#name} `);
      const stands = modules.split("\n").some(isOurs);
      if (!stands) {
        this.#module = await loadCopy(this.#name, speaker);
        this.#speaker = speaker;
        this.#listeners.tell();
      } else if (speaker !== this.#speaker) {
        await pactl("move-source-output", await this.#reading(), `${speaker}.monitor`);
        this.#speaker = speaker;
      }
      await this.#keepListeners();
    } catch (error) {
      this.#log("warning", "[sound] the computer's sound doesn't follow the speaker", error);
    }
  }

  /**
   * While there is no microphone, this input is the system's default. With the next microphone the system would take
   * along whoever listens here, and the speaker would be recorded no more.
   */
  async #keepListeners(): Promise<void> {
    const [sources, listeners] = await Promise.all([rows("sources"), rows("source-outputs")]);
    const own = sources.find(([, name]) => name === this.#name)?.[0];
    for (const [listener = "", source] of listeners) {
      const isNew = !this.#listening.has(listener);
      const beganHere = this.#listening.get(listener) ?? source === own;
      this.#listening.set(listener, beganHere);
      // A listener that was moved once by somebody's wish stays where it is. Both places sound the same.
      if (beganHere && isNew) await pactl("move-source-output", listener, `${this.#speaker}.monitor`);
      if (beganHere && (isNew || source !== own)) await pactl("move-source-output", listener, this.#name);
    }
  }

  /** The number under which the copy reads from the speaker. */
  async #reading(): Promise<string> {
    const readers = (await pactl("list", "source-outputs")).split(/^Source Output #/m);
    const mine = readers.find((reader) => reader.includes(`Owner Module: ${this.#module}\n`));
    if (!mine) throw new Error("the copy doesn't read from any speaker");
    return mine.slice(0, mine.indexOf("\n"));
  }
}

const rows = async (what: string): Promise<string[][]> =>
  (await pactl("list", "short", what)).split("\n").map((line) => line.split("\t"));

const loadCopy = (name: string, speaker: string): Promise<string> =>
  pactl(
    "load-module",
    "module-remap-source",
    `master=${speaker}.monitor`,
    `source_name=${name}`,
    `source_properties=device.description=${name}`,
  );
