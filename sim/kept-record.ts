import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { readJson } from "#shared/readers.ts";
import type { Reader } from "#shared/readers.ts";
import { rename } from "./rename.ts";

export type KeptRecord<T> = {
  /** What an earlier run left. */
  value: T | undefined;
  /** Writes what `current` gives when its turn comes. */
  save: (current: () => T) => void;
  /** Settles when everything is written. */
  saved: () => Promise<void>;
};

/** Keeps nothing. */
export const forgetful: KeptRecord<unknown> & KeptRecord<never> = {
  value: undefined,
  save: () => {},
  saved: () => Promise.resolve(),
};

/** A record that outlives the run. A damaged file is set aside, never overwritten. */
export async function keptRecord<T>(file: string, reader: Reader<T>): Promise<KeptRecord<T>> {
  const text = await readFile(file, "utf8").catch(() => undefined);
  const value = text === undefined ? undefined : readJson(text, reader);
  if (text !== undefined && value === undefined) await rename(file, `${file}.damaged-${Date.now()}`);

  let chain = Promise.resolve();
  let waiting = false;
  const write = async (current: () => T) => {
    waiting = false;
    const json = JSON.stringify(current());
    await mkdir(dirname(file), { recursive: true });
    await writeFile(`${file}.new`, json, { mode: 0o600 });
    await rename(`${file}.new`, file);
  };
  const save = (current: () => T) => {
    if (waiting) return;
    waiting = true;
    chain = chain
      .then(() => write(current))
      .catch((error: unknown) => {
        process.stderr.write(`simulated home: ${file} can't be written: ${String(error)}\n`);
      });
  };
  return { value, save, saved: () => chain };
}
