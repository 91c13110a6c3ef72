import { filledText, finite, list, record } from "#shared/readers.ts";
import { readOwnedRecord, tokenStorage, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

const MOST = 200;
const marks = list(record({ key: filledText(400), at: finite }));

const read = () => {
  try {
    return marks(readOwnedRecord(STORAGE_KEYS.appGuidePrompts)) ?? [];
  } catch {
    return [];
  }
};

/** Whether the column beside an app has opened by itself for this already. */
export const wasAppGuidePrompted = (key: string): boolean => read().some((mark) => mark.key === key);

export function markAppGuidePrompted(key: string): void {
  if (!key || tokenStorage.getUserSub() === undefined) return;
  const others = read().filter((mark) => mark.key !== key);
  // Where there is no room it opens once more, which harms nobody.
  writeOwnedRecord(STORAGE_KEYS.appGuidePrompts, [...others, { key, at: Date.now() }].slice(-MOST));
}
