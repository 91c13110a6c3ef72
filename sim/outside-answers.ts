import { BoundedMap } from "#shared/bounded-map.ts";

/** Who waits for what the user decides on an outside page, by something that stands in its address. */
const waiting = new BoundedMap<string, (as: string | undefined) => void>(1000);

export const awaitOutsideAnswer = (key: string, take: (as: string | undefined) => void): void =>
  void waiting.set(key, take);
/** Undefined: it was refused. */
export const giveOutsideAnswer = (key: string | null, as: string | undefined): void => waiting.get(key ?? "")?.(as);
