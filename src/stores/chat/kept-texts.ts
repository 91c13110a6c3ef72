import { count, dictionary, nullable, record, text } from "#shared/readers.ts";
import { pause } from "#src/utils/pause.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { captureDraftScope, mergeDraftText, useDraftStore } from "./drafts/index.ts";
import { scopeKey } from "./drafts/scope.ts";
import { inDatabase } from "./kept-database.ts";

/**
 * The browser takes local storage to the disk seconds later, at busy times a minute. Whoever ends it by force or loses
 * power would lose what was written last, so a copy goes into its database, which is there at once.
 */
const KEYS = [STORAGE_KEYS.chatDrafts, STORAGE_KEYS.composerReferences, STORAGE_KEYS.unsentMessages];
const ID = "texts";
const SOON_MS = 200;

const copied = record({ edition: count, values: dictionary(nullable(text(Infinity))) });

/** Stands in both places. A smaller one in local storage tells that its last changes are gone. */
const editionHere = (): number => Number(storage.getString(STORAGE_KEYS.textsEdition)) || 0;

let timer: ReturnType<typeof setTimeout> | undefined;
/** The copy of the last page isn't written over before it has been read. */
let restored: Promise<void> | undefined;

/** To be called when one of the texts has changed. */
export function copyTextsSoon(): void {
  if (!("indexedDB" in globalThis)) return;
  timer ??= setTimeout(() => {
    timer = undefined;
    void copyTexts().catch((error: unknown) => console.warn("[chat] what was written can't be copied:", error));
  }, SOON_MS);
}

async function copyTexts(): Promise<void> {
  await restored;
  const edition = editionHere() + 1;
  storage.setString(STORAGE_KEYS.textsEdition, String(edition));
  const values = Object.fromEntries(KEYS.map((key) => [key, storage.getString(key)]));
  await inDatabase((entries) => entries.put({ id: ID, edition, values }));
}

/** Puts back what local storage has lost. To all who share it, it looks as if another window had written it. */
async function restoreTexts(): Promise<void> {
  const copy = copied(await inDatabase((entries) => entries.get(ID) as IDBRequest<unknown>));
  if (!copy || copy.edition <= editionHere()) return;
  // What another window has written just now may still be on its way here.
  await pause(SOON_MS);
  if (copy.edition <= editionHere()) return;
  const scope = scopeKey(captureDraftScope()) ?? "";
  const atStart = useDraftStore.getInitialState().buckets[scope]?.drafts ?? {};
  const typedSince = Object.entries(useDraftStore.getState().draftsByConv).filter(
    ([key, draft]) => draft !== atStart[key],
  );

  storage.setString(STORAGE_KEYS.textsEdition, String(copy.edition));
  for (const key of KEYS) {
    const [oldValue, newValue = null] = [storage.getString(key), copy.values[key]];
    if (newValue === oldValue) continue;
    if (newValue === null) storage.delete(key);
    else storage.setString(key, newValue);
    window.dispatchEvent(new StorageEvent("storage", { key, oldValue, newValue }));
  }
  const { draftsByConv, setDraft } = useDraftStore.getState();
  for (const [key, typed] of typedSince) setDraft(key, mergeDraftText(draftsByConv[key] ?? "", typed));
}

/** Runs once in every page. */
export function keepTexts(): () => void {
  restored = restoreTexts().catch((error: unknown) =>
    console.warn("[chat] what was written can't be put back:", error),
  );
  // Something may have been typed already.
  copyTextsSoon();
  return useDraftStore.subscribe(({ buckets }, before) => {
    if (buckets !== before.buckets) copyTextsSoon();
  });
}
