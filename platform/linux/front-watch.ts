import { Listeners } from "#shared/listeners.ts";
import { XServer } from "./x-server.ts";

const PROPERTY_CHANGE = 1 << 22;
/** Says that the wish comes from the user's own doing, or the window manager only lets the window blink. */
const FROM_A_PAGER = 2;
/** So long after its opening a window may still be given the keys. */
const NEW_MS = 2000;
const LOOK_MS = 100;

/** The window in front, of whatever program. The browser hears only of its own ones. */
export class FrontWatch {
  readonly #server: XServer;
  readonly #listeners = new Listeners();

  private constructor(server: XServer) {
    this.#server = server;
  }

  static async begin(changed: () => void): Promise<FrontWatch> {
    const server = await XServer.connect();
    const watch = new FrontWatch(server);
    watch.#listeners.add(changed);
    const front = await server.atom("_NET_ACTIVE_WINDOW");
    server.on(({ name, atom }) => {
      if (name === "PropertyNotify" && atom === front) watch.#listeners.tell();
    });
    await server.ask("ChangeWindowAttributes", server.root, { eventMask: PROPERTY_CHANGE });
    return watch;
  }

  /**
   * A small window is about to open above all others. Whoever types in another program goes on typing there. The result
   * says that it stands; on a busy computer that takes its time.
   */
  async keepFront(): Promise<() => void> {
    /** Those that were in front since, the user's own first. */
    const fronts: number[] = [];
    let isOver = false;
    const giveBack = async () => {
      const now = await this.#first(this.#server.root, "_NET_ACTIVE_WINDOW");
      if (now && fronts.at(-1) !== now) fronts.push(now);
      const [own] = fronts;
      // It can have the keys before it is said to be above the others.
      if (!now || now === own || !(await this.#isAbove(now)) || isOver) return;
      end();
      const areAbove = await Promise.all(fronts.map((front) => this.#isAbove(front)));
      const typedIn = fronts.findLast((_, at) => !areAbove[at]) ?? own;
      const wish = await this.#server.atom("_NET_ACTIVE_WINDOW");
      await this.#server.ask("SendClientMessage", this.#server.root, typedIn, wish, 32, [FROM_A_PAGER, 0, 0, 0, 0]);
    };
    const look = () => void giveBack().catch(() => {});
    const off = this.#listeners.add(look);
    const looks = setInterval(look, LOOK_MS).unref();
    const end = () => {
      isOver = true;
      clearInterval(looks);
      off();
    };
    // Whoever can't be asked now may answer the next look, and all looks have an end.
    await giveBack().catch(() => {});
    return () => void setTimeout(end, NEW_MS).unref();
  }

  /** The process whose window is in front. A busy browser hears late that it isn't one of its own any more. */
  async program(): Promise<number | undefined> {
    const front = await this.#first(this.#server.root, "_NET_ACTIVE_WINDOW");
    return front ? this.#first(front, "_NET_WM_PID") : undefined;
  }

  end(): void {
    this.#server.end();
  }

  async #isAbove(window: number): Promise<boolean> {
    const above = await this.#server.atom("_NET_WM_STATE_ABOVE");
    return numbersIn(await this.#server.property(window, "_NET_WM_STATE")).includes(above);
  }

  async #first(window: number, name: string): Promise<number | undefined> {
    return numbersIn(await this.#server.property(window, name))[0];
  }
}

const numbersIn = (list: Buffer): number[] =>
  Array.from({ length: list.length >> 2 }, (_, at) => list.readUInt32LE(at * 4));
