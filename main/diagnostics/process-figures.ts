import type { BrowserProcess } from "#platform/services.ts";

const LOOK_EVERY_MS = 60_000;
type Kind = BrowserProcess["kind"];
const KINDS: readonly Kind[] = ["renderer", "gpu", "utility"];

/** What the processes that draw the pages use, all of a kind together, as it was at the last look. */
export class ProcessFigures {
  readonly #look: (() => Promise<BrowserProcess[]>) | undefined;
  #timer: NodeJS.Timeout | undefined;
  #before: { at: number; seconds: ReadonlyMap<number, number> } | undefined;
  #told: Readonly<Record<string, number>> = {};

  constructor(look: (() => Promise<BrowserProcess[]>) | undefined) {
    this.#look = look;
  }

  get told(): Readonly<Record<string, number>> {
    return this.#told;
  }

  /** Looks while somebody may hear of it. */
  follow(isOn: boolean): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
    this.#told = {};
    this.#before = undefined;
    if (!isOn || !this.#look) return;
    const look = () => void this.#read().catch(() => {});
    this.#timer = setInterval(look, LOOK_EVERY_MS).unref();
    look();
  }

  async #read(): Promise<void> {
    const now = performance.now();
    const asked = this.#timer;
    const all = (await this.#look?.()) ?? [];
    if (asked !== this.#timer) return;
    const before = this.#before;
    this.#before = { at: now, seconds: new Map(all.map(({ pid, cpuSeconds }) => [pid, cpuSeconds])) };
    this.#told = Object.fromEntries(
      KINDS.flatMap((kind): [string, number][] => {
        const own = all.filter((one) => one.kind === kind);
        const memory = own.flatMap(({ memoryKib }) => memoryKib ?? []);
        const used = own.reduce((sum, { pid, cpuSeconds }) => sum + cpuSeconds - (before?.seconds.get(pid) ?? 0), 0);
        return [
          ...(memory.length
            ? [[`${kind}_working_set_kib`, memory.reduce((sum, one) => sum + one)] as [string, number]]
            : []),
          ...(before && own.length
            ? [[`${kind}_cpu_percent`, Math.round((used * 100_000) / (now - before.at))] as [string, number]]
            : []),
        ];
      }),
    );
  }
}
