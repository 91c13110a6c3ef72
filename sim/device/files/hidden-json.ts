import { readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { onceFreeNow } from "#shared/held-files.ts";
import { readJson, type Reader } from "#shared/readers.ts";
import type { DeviceFiles } from "./device-files.ts";

/** A record that lies among the device's files, where no list shows it, and outlives a restart with them. */
export function hiddenJson<T>({ root }: DeviceFiles, name: string, reader: Reader<T>, first: () => T) {
  const file = root && join(root, name);
  const read = (): T | undefined => {
    try {
      return readJson(readFileSync(file ?? "", "utf8"), reader);
    } catch {
      return undefined;
    }
  };
  const value = read() ?? first();
  return {
    value,
    save: () => {
      if (!file) return;
      writeFileSync(`${file}.new`, JSON.stringify(value), { mode: 0o600 });
      onceFreeNow(process.platform, () => renameSync(`${file}.new`, file));
    },
  };
}
