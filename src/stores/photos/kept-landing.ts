import { filledText, isRecord, or, plainRecord, type Reader, record } from "#shared/readers.ts";
import { readOwnedRecord, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

const stored = record({ deviceSn: filledText(512), parts: or(plainRecord, {}) });

/**
 * What the page of the albums showed last of one device. It shows at once the next time, also after a restart, until the
 * device has told what is true now. Only counts and places of pictures are kept, no addresses.
 */
export function keptLanding<Value>(name: string, reads: Reader<Value>) {
  const all = () => {
    try {
      return stored(readOwnedRecord(STORAGE_KEYS.albumsLanding));
    } catch {
      // Without a storage there is nothing to remember.
      return undefined;
    }
  };
  return {
    read: (deviceSn: string): Value | undefined => {
      const known = all();
      return known?.deviceSn === deviceSn && isRecord(known.parts) ? reads(known.parts[name]) : undefined;
    },
    write: (deviceSn: string, value: Value | undefined): void => {
      const known = all();
      const others = known?.deviceSn === deviceSn ? known.parts : {};
      writeOwnedRecord(STORAGE_KEYS.albumsLanding, { deviceSn, parts: { ...others, [name]: value } });
    },
  };
}
