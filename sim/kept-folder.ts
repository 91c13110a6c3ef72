import { randomInt } from "node:crypto";
import { cp, mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { count, record } from "#shared/readers.ts";
import type { Reader } from "#shared/readers.ts";
import { claimFolder } from "./claim-addresses.ts";
import { forgetful, keptRecord } from "./kept-record.ts";
import type { KeptRecord } from "./kept-record.ts";

/** Where a home keeps what outlives the run. */
export type KeptFolder = {
  /** Makes the home the same at every start; absent for a home that remembers nothing. */
  number?: number;
  record: <T>(name: string, reader: Reader<T>) => Promise<KeptRecord<T>>;
  /**
   * A folder of its own for the files of a device, with a copy of what the `first` folder holds. What lies there already
   * stays: a run with other conversations may have left files.
   */
  files?: (device: string, first?: string) => Promise<string>;
  release: () => Promise<void>;
};

/** Two homes must not write the same files: the second one has its own, and forgets them with everything else. */
export async function openKeptFolder(folder: string | undefined): Promise<KeptFolder> {
  if (folder === undefined) return { record: async () => forgetful, release: async () => {} };
  const claim = await claimFolder(folder);
  if (!claim) {
    const passing = await mkdtemp(join(tmpdir(), "home-"));
    const release = () => rm(passing, { recursive: true, force: true });
    return { record: async () => forgetful, files: filesIn(passing), release };
  }

  const identity = await keptRecord(join(folder, "home.json"), record({ number: count }));
  // Homes without a folder take the numbers below.
  const { number } = identity.value ?? { number: randomInt(100_000, 1_000_000) };
  identity.save(() => ({ number }));
  await identity.saved();
  return {
    number,
    record: (name, reader) => keptRecord(join(folder, `${name}.json`), reader),
    files: filesIn(folder),
    release: claim.release,
  };
}

function filesIn(folder: string): NonNullable<KeptFolder["files"]> {
  return async (device, first) => {
    const files = join(folder, "files", device);
    await mkdir(files, { recursive: true });
    if (first !== undefined) await cp(first, files, { recursive: true, force: false });
    return files;
  };
}
