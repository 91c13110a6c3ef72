import { count, dictionary, nullable, record, text } from "#shared/readers.ts";
import { withinTime } from "#shared/within-time.ts";
import { pause } from "#src/utils/pause.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { captureDraftScope, useDraftStore } from "../drafts/index.ts";
import { joinTexts } from "../drafts/merge.ts";
import { scopeKey } from "../drafts/scope.ts";
import { inDatabase } from "./database.ts";

/**
 * The browser takes local storage to the disk seconds later, at busy times a minute. Whoever ends it by force or loses
 * power would lose what was written last, so a copy goes into its database, which is there at once.
 */
const KEYS = [
  STORAGE_KEYS.chatDrafts,
  // A text that comes back without its mode could be carried out before it is planned.
  STORAGE_KEYS.composerModes,
  STORAGE_KEYS.sentModes,
  STORAGE_KEYS.composerReferences,
  STORAGE_KEYS.unsentMessages,
  // What was taken back into a draft would else stand in the conversation, too.
  STORAGE_KEYS.retractedTurns,
];
const ID = "texts";
/** A long text would keep the disk busy with each letter, so the next copy waits: 0.2 s with a million of them. */
const CHARS_PER_MS = 5000;
/** What another window has written may need so long to get here. */
const OTHERS_MS = 200;
const MOST_WAITED_MS = 1000;

const copied = record({ edition: count, values: dictionary(nullable(text(Infinity))) });

/** Stands in both places. A smaller one in local storage tells that its last changes are gone. */
const editionHere = (): number => Number(storage.getString(STORAGE_KEYS.textsEdition)) || 0;

/** The copy of the last page isn't written over before it has been read. */
let restored: Promise<void> | undefined;
const restoreOnce = () =>
  (restored ??= restoreTexts().catch((error: unknown) =>
    console.warn("[chat] what was written can't be put back:", error),
  ));

let last = Promise.resolve();
/** A copy that hasn't looked at the texts yet. */
let next: Promise<void> | undefined;
let lastLength = 0;

async function copyTexts(): Promise<void> {
  await restoreOnce();
  // In the same moment a text leaves its draft and becomes a message. Half of that would show it twice.
  await pause(lastLength / CHARS_PER_MS);
  next = undefined;
  try {
    const edition = editionHere() + 1;
    storage.setString(STORAGE_KEYS.textsEdition, String(edition));
    const values = Object.fromEntries(KEYS.map((key) => [key, storage.getString(key)]));
    lastLength = Object.values(values).join("").length;
    await inDatabase((entries) => entries.put({ id: ID, edition, values }));
  } catch (error) {
    console.warn("[chat] what was written can't be copied:", error);
  }
}

/** To be called when one of the texts has changed. */
export function copyTextsNow(): void {
  if ("indexedDB" in globalThis) next ??= last = last.then(copyTexts);
}

/**
 * Settles when the copy has all that was changed by now. What leaves for the device has to be a message there, too: who
 * ends the browser right then would else find it in the composer as well. A slow disk holds nothing up.
 */
export const textsAreCopied = (): Promise<void> =>
  withinTime(MOST_WAITED_MS, next ?? last, () => new Error("late")).catch(() => {});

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
  // Something may have been typed already.
  copyTextsNow();
  return useDraftStore.subscribe(({ buckets }, before) => {
    if (buckets !== before.buckets) copyTextsNow();
  });
}
