import { count, dictionary, nullable, record, text } from "#shared/readers.ts";
import { waitAtMost } from "#shared/within-time.ts";
import { desktop } from "#src/utils/desktop.ts";
import { pause } from "#src/utils/pause.ts";
import { storage } from "#src/utils/storage/index.ts";
import { editionHere, keepCopiesWith, putBack, valuesToKeep } from "#src/utils/storage/kept-twice.ts";
import { captureDraftScope, useDraftStore } from "../drafts/index.ts";
import { joinTexts } from "../drafts/merge.ts";
import { scopeKey } from "../drafts/scope.ts";
import { inDatabase, surelyInDatabase } from "./database.ts";

const ID = "texts";
/** What another window has written may need so long to get here. */
const OTHERS_MS = 200;
const MOST_WAITED_MS = 1000;
const AGAIN_MS = 2000;

const copied = record({ edition: count, values: dictionary(nullable(text(Infinity))) });

/**
 * Settles when the copy has all that was changed by now. What leaves for the device has to be a message there, too: who
 * ends the browser right then would else find it in the composer as well. A slow disk holds nothing up.
 */
export const textsAreCopied = (): Promise<void> => waitAtMost(MOST_WAITED_MS, storage.onDisk()).catch(() => {});

/** Puts back what local storage has lost. To all who share it, it looks as if another window had written it. */
async function restoreTexts(): Promise<void> {
  const copy = copied(await inDatabase((entries) => entries.get(ID) as IDBRequest<unknown>));
  if (!copy || copy.edition <= editionHere()) return;
  await pause(OTHERS_MS);
  if (copy.edition <= editionHere()) return;
  const scope = scopeKey(captureDraftScope()) ?? "";
  const atStart = useDraftStore.getInitialState().buckets[scope]?.drafts ?? {};
  const typedSince = Object.entries(useDraftStore.getState().draftsByConv).filter(
    ([key, draft]) => draft !== atStart[key],
  );

  putBack(copy, (key, oldValue, newValue) =>
    window.dispatchEvent(new StorageEvent("storage", { key, oldValue, newValue })),
  );
  const { draftsByConv, setDraft } = useDraftStore.getState();
  for (const [key, typed] of typedSince) setDraft(key, joinTexts([draftsByConv[key] ?? "", typed]));
}

/** Runs once in every page. In a plain browser no host keeps the second copy of what is stored, so its database does. */
export function keepTexts(): void {
  if (desktop() || !("indexedDB" in globalThis)) return;
  // A browser that refuses its storage, so that the page has to stand in for it, refuses the database, too.
  if (!(localStorage instanceof Storage)) return;
  const restored = restoreTexts().catch((error: unknown) =>
    console.warn("[chat] what was written can't be put back:", error),
  );
  keepCopiesWith(async (edition) => {
    const copy = { id: ID, edition, values: valuesToKeep() };
    await surelyInDatabase((entries) => entries.put(copy)).catch((error: unknown) => {
      // Until there is room for it.
      setTimeout(() => void storage.onDisk().catch(() => {}), AGAIN_MS);
      throw error;
    });
  }, restored);
  // Something may have been typed already.
  storage.onDisk().catch(() => {});
}
