import {
  count,
  dictionary,
  filledText,
  list,
  oneOf,
  openRecord,
  optional,
  readJson,
  record,
  text,
} from "#shared/readers.ts";
import { Scope } from "#shared/scope.ts";
import { listen } from "#src/services/page/listen.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { useAuthStore } from "../../auth/index.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { isAttachmentComplete } from "../attachments.ts";
import { composerAttachmentsOf, withComposerAttachments } from "../composer-attachments.ts";
import { normalizeQuotedRefs } from "#src/utils/chat/converters/quotes.ts";
import { captureDraftScope, useDraftStore } from "../drafts/index.ts";
import { isKeyOf } from "../drafts/leaving.ts";
import { scopeKey } from "../drafts/scope.ts";
import { fromKept, toKeep } from "../reference-places.ts";
import type { ChatState } from "../state.ts";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { useChatStore } from "../store.ts";
import { deleteKept } from "./database.ts";
import { writeLeftRecordings } from "./recordings.ts";
import { keepUploads } from "./uploads.ts";

/**
 * What a composer holds beside its text outlives the page as the text does: files, quotes and picked elements. All
 * windows share it.
 */
const KEY = STORAGE_KEYS.composerReferences;
const MOST_COMPOSERS = 64;

const composer = record({
  files: list(
    openRecord({
      type: text(),
      name: text(),
      path: optional(filledText()),
      mimeType: optional(text()),
      textBefore: optional(count),
    }),
  ),
  quotes: list(
    record({
      role: oneOf("user", "assistant"),
      text: text(),
      turnId: optional(text()),
      sourceMessageId: optional(text()),
      localMsgId: optional(text()),
      meetingId: optional(text()),
      meetingTitle: optional(text()),
      meetingDuration: optional(text()),
      askFlowId: optional(text()),
    }),
  ),
});
/** By account and device, then by composer. */
const stored = dictionary(dictionary(composer));

/** What only follows a choice in the library comes again with it. */
const isKept = (one: MessageAttachment) => isAttachmentComplete(one) && !one.followsSelection;

/** By composer: what it holds, as a text that can be compared. Empty ones are left out. */
type Composers = ReadonlyMap<string, string>;

function composersOf(state: ChatState): Composers {
  const { composerAttachmentKey, composerAttachmentsByKey, pendingQuotesByConv } = state;
  const keys = new Set([
    ...Object.keys(composerAttachmentsByKey),
    ...Object.keys(pendingQuotesByConv),
    ...(composerAttachmentKey === null ? [] : [composerAttachmentKey]),
  ]);
  return new Map(
    [...keys].flatMap((key) => {
      const files = composerAttachmentsOf(state, key).filter(isKept).map(toKeep);
      const quotes = pendingQuotesByConv[key] ?? [];
      return files.length + quotes.length > 0 ? [[key, JSON.stringify({ files, quotes })]] : [];
    }),
  );
}

const readStored = (json: string | null) => readJson(json ?? "", stored) ?? {};
const storedBy = (owner: string, json: string | null): Composers =>
  new Map(Object.entries(readStored(json)[owner] ?? {}).map(([key, kept]) => [key, JSON.stringify(kept)]));

const changedKeys = (one: Composers, other: Composers): string[] =>
  [...new Set([...one.keys(), ...other.keys()])].filter((key) => one.get(key) !== other.get(key));

/**
 * Places of references move with each letter, in all windows that show the text. Only the one that is written in stores
 * them: another one, a little behind, would bring back files that have just been sent.
 */
function changedHere(now: Composers, known: Composers): string[] {
  const withoutPlaces = (kept = "") => kept.replaceAll(/,"textBefore":\d+/g, "");
  return changedKeys(now, known).filter(
    (key) => document.hasFocus() || withoutPlaces(now.get(key)) !== withoutPlaces(known.get(key)),
  );
}

/** Other windows store theirs in the same place, so only these composers are changed there. */
function store(owner: string, keys: readonly string[], now: Composers): void {
  const { [owner]: before = {}, ...owners } = readStored(storage.getString(KEY));
  const others = Object.entries(before).filter(([key]) => !keys.includes(key));
  const changed = keys.flatMap((key) => (now.has(key) ? [[key, JSON.parse(now.get(key)!) as unknown] as const] : []));
  const composers = Object.fromEntries([...others, ...changed].slice(-MOST_COMPOSERS));
  const next = Object.keys(composers).length > 0 ? { ...owners, [owner]: composers } : owners;
  if (Object.keys(next).length > 0) storage.setObject(KEY, next);
  else storage.delete(KEY);
}

/** Puts back what was kept, with what of the composer's own `stays`. */
function show(key: string, kept: string | undefined, stays: { files: typeof isKept; quotes: boolean }): void {
  const { files = [], quotes = [] } = readJson(kept ?? "", composer) ?? {};
  const attachments = files.map(fromKept);
  useChatStore.setState((state) => {
    const { [key]: chosen = [], ...others } = state.pendingQuotesByConv;
    const all = normalizeQuotedRefs([...quotes, ...(stays.quotes ? chosen : [])]);
    const own = composerAttachmentsOf(state, key).filter(stays.files);
    return {
      ...withComposerAttachments(state, key, [...attachments, ...own]).patch,
      pendingQuotesByConv: all.length > 0 ? { ...others, [key]: all } : others,
    };
  });
}

/** Runs once in every page. */
export function keepComposers(): () => void {
  const life = new Scope();
  /** Whose composers these are, once they have been put back. */
  let owner: string | undefined;
  let known: Composers = new Map();
  let endUploads = () => {};
  let isPlanned = false;

  const keep = () => {
    isPlanned = false;
    const now = composersOf(useChatStore.getState());
    const changed = changedHere(now, known);
    if (owner === undefined || changed.length === 0) return;
    try {
      store(owner, changed, now);
      known = now;
    } catch (error) {
      console.warn("[chat] what stands beside the text can't be kept on this computer:", error);
    }
  };
  // A reference learns its place in the text right after the text has changed.
  const keepSoon = () => {
    if (!isPlanned) queueMicrotask(keep);
    isPlanned = true;
  };
  const restore = () => {
    const scope = scopeKey(captureDraftScope());
    if (owner !== undefined || scope === undefined) return;
    owner = scope;
    for (const [key, kept] of storedBy(scope, storage.getString(KEY)))
      show(key, kept, { files: () => true, quotes: true });
    keepSoon();
    endUploads = keepUploads(scope);
    void writeLeftRecordings(scope);
  };
  /** Another account or device: what was there isn't taken away, it only isn't shown here any more. */
  const letGo = () => {
    endUploads();
    owner = undefined;
    known = new Map();
  };

  life.add(letGo);
  life.add(useConnectionStore.subscribe(restore));
  life.add(useAuthStore.subscribe(restore));
  life.add(useDraftStore.subscribe(keepSoon));
  life.add(
    useChatStore.subscribe((state, before) => {
      const isSame =
        state.pendingAttachments === before.pendingAttachments &&
        state.composerAttachmentsByKey === before.composerAttachmentsByKey &&
        state.pendingQuotesByConv === before.pendingQuotesByConv;
      if (state.connectorAuthorityEpoch !== before.connectorAuthorityEpoch) letGo();
      else if (!isSame) keepSoon();
    }),
  );
  // Words need the network, which may have been away when the page began.
  listen(life, window, "online", () => owner !== undefined && void writeLeftRecordings(owner));
  listen(life, window, "storage", ({ key: changed, oldValue, newValue }) => {
    if (changed !== KEY || owner === undefined) return;
    keep();
    const now = storedBy(owner, newValue);
    for (const key of changedKeys(storedBy(owner, oldValue), now))
      show(key, now.get(key), { files: (one) => !isKept(one), quotes: false });
    known = composersOf(useChatStore.getState());
  });
  restore();
  return () => life.end();
}

async function forgetOf(isLeaving: (scope: string | undefined) => boolean): Promise<void> {
  const left = Object.entries(readStored(storage.getString(KEY))).filter(([scope]) => !isLeaving(scope));
  storage.keep(KEY, left.length > 0 ? Object.fromEntries(left) : undefined);
  await deleteKept(isLeaving);
}

/** The account leaves this computer, and what it had chosen with it. Others find theirs when they are back. */
export async function forgetComposers(leaving: string | null): Promise<void> {
  storage.deleteMany([STORAGE_KEYS.composerModes, STORAGE_KEYS.dictated, STORAGE_KEYS.openGoals]);
  await forgetOf((scope) => scope === undefined || isKeyOf(leaving, scope));
}

/** Nobody wants any more what was chosen for one device. */
export const forgetComposersOn = (scope: string): Promise<void> => forgetOf((other) => other === scope);
