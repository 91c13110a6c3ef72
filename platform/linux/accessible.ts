import { Variant } from "@jellybrick/dbus-next";
import { SessionBus } from "./session-bus.ts";

export const ACCESSIBLE = "org.a11y.atspi.Accessible";
const PROPERTIES = "org.freedesktop.DBus.Properties";
const registry = { to: "org.a11y.atspi.Registry", path: "/org/a11y/atspi/accessible/root" };

/** Bits of an element's state. */
export const STATE = {
  checked: 4,
  editable: 7,
  focused: 12,
  pressed: 20,
  selectable: 22,
  selected: 23,
  sensitive: 24,
  showing: 25,
};
export const ROLE = { password: 40, terminal: 60 };

/** The bus begins when somebody asks for it first, which takes its time while a whole desktop starts. */
const BEGINS_WITHIN = 12_000;

export type Reference = [bus: string, path: string];

export const has = (state: unknown, bit: number): boolean =>
  Array.isArray(state) && Boolean((state as number[])[bit >> 5]! & (1 << (bit & 31)));

/** The bus over which programs tell assistive ones what they show. */
export class AccessibilityBus {
  readonly bus: SessionBus;
  /** The window of each program that was activated last, as far as somebody listens. */
  readonly active = new Map<string, string>();
  readonly #pids = new Map<string, Promise<number | undefined>>();

  private constructor(bus: SessionBus) {
    this.bus = bus;
  }

  static async connect(): Promise<AccessibilityBus> {
    const session = await SessionBus.connect();
    try {
      const asked = { to: "org.a11y.Bus", path: "/org/a11y/bus", interface: "org.a11y.Bus", member: "GetAddress" };
      const [address] = await session.call({ ...asked, patience: BEGINS_WITHIN });
      return new AccessibilityBus(await SessionBus.connect(address as string));
    } finally {
      session.end();
    }
  }

  /** Undefined when the program doesn't answer. */
  async ask<T>([to, path]: Reference, from: string, member: string, signature = "", ...body: unknown[]) {
    try {
      return (await this.bus.call({ to, path, interface: from, member, signature, body }))[0] as T;
    } catch {
      return undefined;
    }
  }

  async nameOf(one: Reference): Promise<string> {
    const name = await this.ask<Variant>(one, PROPERTIES, "Get", "ss", ACCESSIBLE, "Name");
    return typeof name?.value === "string" ? name.value : "";
  }

  async parentOf(one: Reference): Promise<Reference | undefined> {
    const parent = await this.ask<Variant>(one, PROPERTIES, "Get", "ss", ACCESSIBLE, "Parent");
    return parent?.value as Reference | undefined;
  }

  childrenOf = async (one: Reference): Promise<Reference[]> =>
    (await this.ask<Reference[]>(one, ACCESSIBLE, "GetChildren")) ?? [];

  pidOf(program: string): Promise<number | undefined> {
    const known = this.#pids.get(program);
    if (known) return known;
    const owner: Reference = ["org.freedesktop.DBus", "/org/freedesktop/DBus"];
    const asked = this.ask<number>(owner, "org.freedesktop.DBus", "GetConnectionUnixProcessID", "s", program);
    this.#pids.set(program, asked);
    // On a busy computer nobody may answer once; the program would tell nothing of its windows for ever.
    void asked.then((pid) => pid === undefined && this.#pids.delete(program));
    return asked;
  }

  /** The windows of a program, each with its whole name. */
  async framesOf(pid: number): Promise<{ frame: Reference; name: string }[]> {
    const programs = await this.childrenOf([registry.to, registry.path]);
    const own = await Promise.all(programs.map(async (program) => (await this.pidOf(program[0])) === pid));
    const frames = (await Promise.all(programs.filter((_, at) => own[at]).map(this.childrenOf))).flat();
    return Promise.all(frames.map(async (frame) => ({ frame, name: await this.nameOf(frame) })));
  }

  /**
   * What stands for a window. Two windows of a browser can have the same title, and one of them be private: then the one
   * that was activated last counts, and where nobody knows it, both.
   */
  async framesWithTitle({ pid, title }: { pid: number; title: string }): Promise<{ frame: Reference; name: string }[]> {
    const frames = (await this.framesOf(pid)).filter(({ name }) => name !== "" && name.startsWith(title));
    const active = frames.filter(({ frame: [program, path] }) => this.active.get(program) === path);
    return active.length ? active : frames;
  }
}
