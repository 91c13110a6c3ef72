import { canonicalSn } from "#shared/device-serial.ts";
import { dictionary, type Reader } from "#shared/readers.ts";
import { storage } from "#src/utils/storage/index.ts";

/**
 * Something small that this computer remembers of each device, by canonical serial number. It only helps: damaged
 * entries count as absent, and a storage that is full or gone troubles nobody.
 */
export function keptByDevice<T>(key: string, entry: Reader<T>) {
  const entries = dictionary(entry);

  function all(): Record<string, T> {
    try {
      const kept = Object.entries(entries(storage.getObject(key)) ?? {});
      return Object.fromEntries(kept.flatMap(([serial, value]) => named(serial).map((sn) => [sn, value])));
    } catch {
      return {};
    }
  }

  /** False when it couldn't be kept. */
  function change(edit: (all: Record<string, T>) => void): boolean {
    const before = all();
    const after = { ...before };
    edit(after);
    return storage.keep(key, Object.keys(after).length ? after : undefined);
  }

  return {
    all,
    get: (deviceSn: string): T | undefined => all()[canonicalSn(deviceSn) ?? ""],
    set: (deviceSn: string, value: T): boolean =>
      change((all) => {
        for (const sn of named(deviceSn)) all[sn] = value;
      }),
    forget: (deviceSn: string): void =>
      void change((all) => {
        for (const sn of named(deviceSn)) delete all[sn];
      }),
    /** Forgets every other device. */
    keepOnly: (deviceSns: readonly string[]): void => {
      const kept = new Set(deviceSns.map(canonicalSn));
      void change((all) => {
        for (const sn of Object.keys(all)) if (!kept.has(sn)) delete all[sn];
      });
    },
    clear: (): void => storage.delete(key),
  };
}

const named = (serial: string): string[] => [canonicalSn(serial) ?? []].flat();
