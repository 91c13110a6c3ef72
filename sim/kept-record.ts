import { mkdir, readFile, rename, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { readJson } from "#shared/readers.ts";
import type { Reader } from "#shared/readers.ts";

export type KeptRecord<T> = {
  value: T;
  /** Writes the value as it is when its turn comes. */
  save: () => void;
  /** Settles when everything is written. */
  saved: () => Promise<void>;
};

/** A record that outlives the run. A damaged file is set aside, never overwritten. */
export async function keptRecord<T>(file: string, reader: Reader<T>, fresh: T): Promise<KeptRecord<T>> {
  const text = await readFile(file, "utf8").catch(() => undefined);
  const read = text === undefined ? undefined : readJson(text, reader);
  if (text !== undefined && read === undefined) await rename(file, `${file}.damaged-${Date.now()}`);
  const value = read ?? fresh;

  let chain = Promise.resolve();
  let waiting = false;
  const write = async () => {
    waiting = false;
    await mkdir(dirname(file), { recursive: true });
    await writeFile(`${file}.new`, JSON.stringify(value), { mode: 0o600 });
    await rename(`${file}.new`, file);
  };
  const save = () => {
    if (waiting) return;
    waiting = true;
    chain = chain.then(write).catch((error: unknown) => {
      process.stderr.write(`simulated home: ${file} can't be written: ${String(error)}\n`);
    });
  };
  return { value, save, saved: () => chain };
}
