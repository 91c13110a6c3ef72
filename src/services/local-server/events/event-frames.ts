/** One event of a device's event stream; `data` is the JSON value that came with it, undefined without any. */
export type DeviceEvent = { event: string; data: unknown };

const LONGEST_FRAME = 16 * 1024 * 1024;

/** What frames without a name are called, where they count. */
const NAMELESS = "message";

/** Cuts an event stream into its frames, however its bytes arrive. Nameless and damaged frames are left out. */
export class EventFrames {
  readonly #nameless: string;
  readonly #decoder = new TextDecoder();
  #line = "";
  #event = "";
  #data: string[] = [];
  #length = 0;

  constructor(hasNamelessFrames = false) {
    this.#nameless = hasNamelessFrames ? NAMELESS : "";
  }

  read(bytes: Uint8Array): DeviceEvent[] {
    const [first = "", ...lines] = this.#decoder.decode(bytes, { stream: true }).split("\n");
    this.#line += first;
    this.#length += first.length;
    const events: DeviceEvent[] = [];
    for (const line of lines) {
      const ended = this.#take(this.#line.endsWith("\r") ? this.#line.slice(0, -1) : this.#line);
      if (ended) events.push(ended);
      this.#line = line;
      this.#length += line.length;
    }
    if (this.#length > LONGEST_FRAME) throw new Error("an event of the device is too long");
    return events;
  }

  #take(line: string): DeviceEvent | undefined {
    // Not every device writes a blank behind the colon.
    if (line.startsWith("event:")) this.#event = line.slice(6).trim();
    else if (line.startsWith("data:")) this.#data.push(line.slice(line.startsWith("data: ") ? 6 : 5));
    if (line !== "") return undefined;
    const json = this.#data.join("");
    const event = this.#event || (json && this.#nameless);
    this.#event = "";
    this.#data = [];
    this.#length = 0;
    if (!event) return undefined;
    try {
      return { event, data: json === "" ? undefined : JSON.parse(json) };
    } catch {
      return undefined;
    }
  }
}
