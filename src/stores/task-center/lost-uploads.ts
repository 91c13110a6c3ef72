import { filledText, list, optional, readJson, record, text, type ReadBy } from "#shared/readers.ts";
import { desktop } from "#src/utils/desktop.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/keys.ts";

/** An upload that a page carried when it was loaded anew. Its files have gone with it, and only the user has them. */
const lostUpload = record({ deviceSn: text(64), targetPath: text(32_768), names: list(filledText(8192), 100_000) });
export type LostUpload = ReadBy<typeof lostUpload>;
const kept = record({ owner: optional(text(768)), uploads: list(lostUpload, 1000) });

const KEY = STORAGE_KEYS.pageUploads;
/** A host looks after its uploads by itself. */
const isCarrier = () => desktop()?.tasks?.list === undefined;

/** Kept with the tab, for its next page. */
export function keepLostUploads(uploads: readonly LostUpload[]): void {
  if (!isCarrier()) return;
  try {
    if (uploads.length) sessionStorage.setItem(KEY, JSON.stringify({ owner: tokenStorage.getUserSub(), uploads }));
    else sessionStorage.removeItem(KEY);
  } catch {
    // A storage that is full or closed: nobody will be told, and the upload goes on.
  }
}

export function lostUploads(): readonly LostUpload[] {
  const { owner, uploads = [] } = (isCarrier() && readJson(sessionStorage.getItem(KEY) ?? "", kept)) || {};
  return owner === tokenStorage.getUserSub() ? uploads : [];
}
