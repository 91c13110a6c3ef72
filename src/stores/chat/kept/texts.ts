import { count, dictionary, nullable, record, text } from "#shared/readers.ts";
import { oneAtATime } from "#src/utils/one-at-a-time.ts";
import { pause } from "#src/utils/pause.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { captureDraftScope, joinTexts, useDraftStore } from "../drafts/index.ts";
import { scopeKey } from "../drafts/scope.ts";
import { inDatabase } from "./database.ts";

/**
 * The browser takes local storage to the disk seconds later, at busy times a minute. Whoever ends it by force or loses
 * power would lose what was written last, so a copy goes into its database, which is there at once.
 */
const KEYS = [STORAGE_KEYS.chatDrafts, STORAGE_KEYS.composerReferences, STORAGE_KEYS.unsentMessages];
const ID = "texts";
/** A long text would keep the disk busy with each letter, so the next copy waits: 0.2 s with a million of them. */
const CHARS_PER_MS = 5000;
/** What another window has written may need so long to get here. */
const OTHERS_MS = 200;

const copied = record({ edition: count, values: dictionary(nullable(text(Infinity))) });

/** Stands in both places. A smaller one in local storage tells that its last changes are gone. */
const editionHere = (): number => Number(storage.getString(STORAGE_KEYS.textsEdition)) || 0;

/** The copy of the last page isn't written over before it has been read. */
let restored: Promise<void> | undefined;

let lastLength = 0;
const copyTexts = oneAtATime(async () => {
  await restored;
  // In the same moment a text leaves its draft and becomes a message. Half of that would show it twice.
  await pause(lastLength / CHARS_PER_MS);
  const edition = editionHere() + 1;
  storage.setString(STORAGE_KEYS.textsEdition, String(edition));
  const values = Object.fromEntries(KEYS.map((key) => [key, storage.getString(key)]));
  lastLength = Object.values(values).join("").length;
  await inDatabase((entries) => entries.put({ id: ID, edition, values }));
});

/** To be called when one of the texts has changed. */
export function copyTextsNow(): void {
  if ("indexedDB" in globalThis) copyTexts(ID);
}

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

  storage.setString(STORAGE_KEYS.textsEdition, String(copy.edition));
  for (const key of KEYS) {
    const [oldValue, newValue = null] = [storage.getString(key), copy.values[key]];
    if (newValue === oldValue) continue;
    if (newValue === null) storage.delete(key);
    else storage.setString(key, newValue);
    window.dispatchEvent(new StorageEvent("storage", { key, oldValue, newValue }));
  }
  const { draftsByConv, setDraft } = useDraftStore.getState();
  for (const [key, typed] of typedSince) setDraft(key, joinTexts([draftsByConv[key] ?? "", typed]));
}

/** Runs once in every page. */
export function keepTexts(): () => void {
  restored = restoreTexts().catch((error: unknown) =>
    console.warn("[chat] what was written can't be put back:", error),
  );
  // Something may have been typed already.
  copyTextsNow();
  return useDraftStore.subscribe(({ buckets }, before) => {
    if (buckets !== before.buckets) copyTextsNow();
  });
}
