import { isRecord, plainRecord } from "#shared/readers.ts";
import { type Device, keptFor } from "./device.ts";

/** Names the kind of a value that JSON has no form for. */
const KIND = "";

/** The data in a value, in a form that JSON can hold. Functions and what runs have none. */
export function packed(value: unknown): unknown {
  if (typeof value !== "object" || value === null) return typeof value === "function" ? undefined : value;
  if (Array.isArray(value)) return value.map(packed);
  if (value instanceof Uint8Array) return { [KIND]: "bytes", of: Buffer.from(value).toString("base64") };
  if (value instanceof Map) return { [KIND]: "map", of: [...value].map(packed) };
  if (value instanceof Set) return { [KIND]: "set", of: [...value].map(packed) };
  return Object.fromEntries(Object.entries(value).map(([name, one]) => [name, packed(one)]));
}

export function unpacked(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(unpacked);
  if (!isRecord(value)) return value;
  const { of } = value;
  if (value[KIND] === "bytes") return Buffer.from(String(of), "base64");
  const items = Array.isArray(of) ? of.map(unpacked) : [];
  if (value[KIND] === "map") return new Map(items as [unknown, unknown][]);
  if (value[KIND] === "set") return new Set(items);
  return Object.fromEntries(Object.entries(value).map(([name, one]) => [name, unpacked(one)]));
}

type Ways<State> = {
  /** What ends with the run. */
  forgets?: readonly (keyof State & string)[];
  /** Puts right what was under way when the device stopped. */
  wake?: (state: State, device: Device) => void;
};

/** As `keptFor`, for what the device still knows after a restart. A state is a map, or an object with such members. */
export function rememberedFor<State extends object>(
  name: string,
  make: (device: Device) => State,
  { forgets = [], wake }: Ways<State> = {},
): (device: Device) => State {
  return keptFor((device) => {
    const state = make(device);
    const { before, now } = device.remembered;
    const known = Object.hasOwn(before, name) ? unpacked(before[name]) : undefined;
    if (state instanceof Map && known instanceof Map) {
      state.clear();
      for (const [key, value] of known) state.set(key, value);
    } else if (!(state instanceof Map) && plainRecord(known)) Object.assign(state, known);
    if (known !== undefined) wake?.(state, device);
    const left = new Set<string>(forgets);
    now.set(name, () =>
      packed(
        state instanceof Map
          ? state
          : Object.fromEntries(Object.entries(state).filter(([member]) => !left.has(member))),
      ),
    );
    return state;
  });
}

/** Everything that the device has to remember of these states, also of those that nobody has asked for in this run. */
export const rememberedBy = ({ remembered: { before, now } }: Device): Record<string, unknown> => ({
  ...before,
  ...Object.fromEntries([...now].map(([name, pack]) => [name, pack()])),
});
