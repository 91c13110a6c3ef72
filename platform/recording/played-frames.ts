import { Emitter } from "../common/emitter.ts";
import type { Frames, FrameLoss, Off, ShellWindow } from "../shell.ts";

type Note = (what: string, value?: unknown, window?: ShellWindow) => void;

/** The frames of a played page. */
export class PlayedFrames implements Frames {
  /** What runs in frames of each origin that may load now. */
  readonly begun = new Map<string, string>();
  /** What the next picture shows. */
  shows: Uint8Array | undefined = new Uint8Array([0xff, 0xd8]);
  readonly #note: Note;
  readonly #window: ShellWindow;
  readonly #events = new Emitter<{ lost: { address: string; reason: FrameLoss } }>(() => {});

  constructor(note: Note, window: ShellWindow) {
    this.#note = note;
    this.#window = window;
  }

  begin(origin: string, script: string): Off {
    this.begun.set(origin, script);
    return () => void this.begun.delete(origin);
  }

  run(origin: string, script: string): void {
    this.#note("run in frames", { origin, script }, this.#window);
  }

  async picture(address: string, width: number): Promise<Uint8Array | undefined> {
    this.#note("picture of frame", { address, width }, this.#window);
    return this.shows;
  }

  onLost(listener: (address: string, reason: FrameLoss) => void): Off {
    return this.#events.on("lost", ({ address, reason }) => listener(address, reason));
  }

  /** A frame crashes or hangs. */
  lose(address: string, reason: FrameLoss): void {
    this.#events.emit("lost", { address, reason });
  }
}
