import { Listeners } from "#shared/listeners.ts";
import { SECURE_TEXT } from "#shared/secret-words.ts";
import type { Focus, OtherWindow } from "../desktop/desktop.ts";
import type { Off } from "../shell.ts";
import { ACCESSIBLE, type AccessibilityBus, has, type Reference, ROLE, STATE } from "./accessible.ts";

const WATCHED = ["object:state-changed:focused", "window:activate"];
const RULES = [
  "type='signal',interface='org.a11y.atspi.Event.Object',member='StateChanged',arg0='focused'",
  "type='signal',interface='org.a11y.atspi.Event.Window',member='Activate'",
];
/** A window may be named only when it is there. */
const NAMED_WITHIN = 1000;
/** More than a page has on its way from the window down to a field, and a whole page of small size. */
const MOST_LOOKED_AT = 5000;

const DEEPEST = 500;
/** What can't be asked any more. */
const UNKNOWN: Focus = { pid: 0, window: "", secure: true, editable: true };

/** Follows where the keys of the user go, for which programs tell each change by themselves. */
export class FocusWatch {
  readonly #accessible: AccessibilityBus;
  readonly #listeners = new Listeners<[focus: Focus | undefined]>();
  #last: string | undefined;
  #field: Reference | undefined;
  #isWatching = false;

  constructor(accessible: AccessibilityBus) {
    this.#accessible = accessible;
  }

  on(listener: (focus: Focus | undefined) => void): Off {
    const off = this.#listeners.add(listener);
    if (!this.#isWatching) {
      // Nobody would tell any more that the keys go into a password field now.
      this.#accessible.bus.life.add(() => this.#listeners.tell(undefined));
      void this.#begin().catch(() => {});
    }
    this.#isWatching = true;
    return off;
  }

  /** Where the keys become text that may be seen. */
  get field(): Reference | undefined {
    return this.#field;
  }

  /** Looks for it in a window; programs tell only changes. */
  async find(window: OtherWindow): Promise<Focus | undefined> {
    const found = await this.placeIn(window);
    const last = this.#last;
    const focus = found && (await this.#describe(found.one, found.window));
    if (found && focus && last === this.#last) this.#isIn(found.one, focus);
    return focus;
  }

  /** The element that has the keys of a window, and the window's whole name. Undefined when that isn't clear. */
  async placeIn(window: OtherWindow): Promise<{ one: Reference; window: string } | undefined> {
    const frames = await this.#accessible.framesWithTitle(window);
    let looked = 0;
    let isWhole = true;
    const inside = async (one: Reference): Promise<Reference | undefined> => {
      if (looked++ >= MOST_LOOKED_AT) {
        isWhole = false;
        return undefined;
      }
      const state = await this.#accessible.ask(one, ACCESSIBLE, "GetState");
      if (!has(state, STATE.showing)) return undefined;
      const found = await Promise.all((await this.#accessible.childrenOf(one)).map(inside));
      // A page counts as focused beside the field in it.
      return found.find(Boolean) ?? (has(state, STATE.focused) ? one : undefined);
    };
    const found = (await Promise.all(frames.map(({ frame }) => inside(frame)))).filter((one) => one !== undefined);
    if (!isWhole || found.length !== 1) return undefined;
    return { one: found[0]!, window: frames.map(({ name }) => name).join("\n") };
  }

  async #begin(): Promise<void> {
    const { bus, active } = this.#accessible;
    await bus.hear(RULES[0]!, ({ sender, path, interface: from, member, body }) => {
      if (from.endsWith(".Window") && member === "Activate") active.set(sender, path);
      if (from.endsWith(".Object") && member === "StateChanged" && body[0] === "focused")
        this.#moved([sender, path], body[1] === 1);
    });
    await bus.match(RULES[1]!);
    for (const event of WATCHED) {
      const registry = { to: "org.a11y.atspi.Registry", path: "/org/a11y/atspi/registry" };
      await bus.call({
        ...registry,
        interface: "org.a11y.atspi.Registry",
        member: "RegisterEvent",
        signature: "s",
        body: [event],
      });
    }
  }

  #moved(one: Reference, isThere: boolean): void {
    const key = one.join(" ");
    // Some say only afterwards that the keys have left the place before.
    if (!isThere && this.#last !== key) return;
    this.#last = isThere ? key : undefined;
    this.#field = undefined;
    this.#listeners.tell(undefined);
    if (!isThere) return;
    void this.#windowOf(one)
      .then((window) => (window === undefined ? undefined : this.#describe(one, window)))
      .then((focus) => this.#described(one, focus));
  }

  #described(one: Reference, focus: Focus | undefined): void {
    if (this.#last === one.join(" ")) {
      if (focus) this.#isIn(one, focus, true);
      return;
    }
    // A busy program tells of several fields at once, and keys may have gone into each of them.
    if (!focus || focus.secure) this.#listeners.tell({ ...(focus ?? UNKNOWN), secure: true, isLeft: true });
  }

  #isIn(one: Reference, focus: Focus, isNew = false): void {
    this.#field = focus.editable && !focus.secure ? one : undefined;
    if (isNew) this.#listeners.tell(focus);
  }

  /** The whole name of the window around an element. */
  async #windowOf(one: Reference): Promise<string | undefined> {
    const [program] = one;
    // It may have been activated before anybody listened.
    const path = this.#accessible.active.get(program) ?? (await this.#outermost(one));
    if (!path) return undefined;
    for (const begun = Date.now(); Date.now() - begun < NAMED_WITHIN;) {
      const name = await this.#accessible.nameOf([program, path]);
      if (name) return name;
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
    return undefined;
  }

  async #outermost(one: Reference): Promise<string | undefined> {
    for (let [at, depth] = [one, 0]; depth < DEEPEST; depth++) {
      const parent = await this.#accessible.parentOf(at);
      if (!parent) return undefined;
      if (parent[1].endsWith("/root")) return at[1];
      at = parent;
    }
    return undefined;
  }

  async #describe(one: Reference, window: string): Promise<Focus | undefined> {
    const [pid, role, state, name] = await Promise.all([
      this.#accessible.pidOf(one[0]),
      this.#accessible.ask<number>(one, ACCESSIBLE, "GetRole"),
      this.#accessible.ask(one, ACCESSIBLE, "GetState"),
      this.#accessible.nameOf(one),
    ]);
    if (pid === undefined || role === undefined || !state) return undefined;
    const editable = role === ROLE.password || role === ROLE.terminal || has(state, STATE.editable);
    return { pid, window, secure: role === ROLE.password || (editable && SECURE_TEXT.test(name)), editable };
  }
}
