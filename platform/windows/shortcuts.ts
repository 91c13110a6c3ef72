import type { Shortcuts } from "../services.ts";
import { virtualKeyAt } from "./key-names.ts";

const modifiers: Record<string, number> = { Alt: 1, Control: 2, CommandOrControl: 2, Shift: 4, Super: 8 };

/** The number of a key and what has to be held with it; undefined for what no keyboard has. */
export function keyOf(accelerator: string): { key: number; held: number } | undefined {
  const parts = accelerator.split("+");
  const key = virtualKeyAt(parts.pop() ?? "");
  const held = parts.map((part) => modifiers[part]);
  if (key === undefined || held.includes(undefined)) return undefined;
  return { key, held: held.reduce<number>((all, one) => all | (one ?? 0), 0) };
}

type Claims = {
  claim: (id: number, accelerator: string) => Promise<boolean>;
  release: (id: number) => void;
  onPressed: (listener: (id: number) => void) => void;
};

/** Keys that are heard whatever program is in front. The system gives each of them to one program alone. */
export function claimedKeys({ claim, release, onPressed }: Claims): Shortcuts {
  const pressed = new Map<number, () => void>();
  let last = 0;
  onPressed((id) => pressed.get(id)?.());
  return {
    async register(accelerator, onPressed) {
      const id = ++last;
      if (!(await claim(id, accelerator).catch(() => false))) return undefined;
      pressed.set(id, onPressed);
      return () => {
        pressed.delete(id);
        release(id);
      };
    },
  };
}
