/** Named places at which the home stops until somebody lets it go on. Tests hold and release; nothing sleeps. */
export class Holds {
  readonly #waiting = new Map<string, (() => void)[]>();
  readonly #watchers = new Map<string, (() => void)[]>();

  /** The names at which something waits now. */
  get names(): string[] {
    return [...this.#waiting.keys()];
  }

  /** Stops the caller here until the name is released. */
  hold(name: string): Promise<void> {
    return new Promise((resolve) => {
      append(this.#waiting, name, resolve);
      callAll(this.#watchers, name);
    });
  }

  /** Settles as soon as something waits at the name. */
  held(name: string): Promise<void> {
    if (this.#waiting.has(name)) return Promise.resolve();
    return new Promise((resolve) => append(this.#watchers, name, resolve));
  }

  /** False when nothing waits there: a test that releases too early would prove something else. */
  release(name: string): boolean {
    return callAll(this.#waiting, name);
  }
}

function append(lists: Map<string, (() => void)[]>, name: string, call: () => void): void {
  const list = lists.get(name);
  if (list) list.push(call);
  else lists.set(name, [call]);
}

function callAll(lists: Map<string, (() => void)[]>, name: string): boolean {
  const calls = lists.get(name);
  lists.delete(name);
  for (const call of calls ?? []) call();
  return calls !== undefined;
}
