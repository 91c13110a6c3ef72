import { create } from "zustand";
import { Scope } from "#shared/scope.ts";
import { t } from "#src/i18n/index.ts";
import { listen } from "#src/services/page/listen.ts";
import { tellUser } from "#src/utils/notices.ts";
import { signOutSteps, subscribeRegion, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { useAuthStore } from "../../auth/index.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { WINDOW } from "../kept/open-windows.ts";
import { type DraftScope, draftScopeAfter, isCurrentWriter, sameScope, scopeKey } from "./scope.ts";
import {
  type Draft,
  type DraftBucket,
  type DraftBuckets,
  draftIn,
  emptyBucket,
  loadBuckets,
  loadDrafts,
  type SkillDraft,
  storeBuckets,
  validBuckets,
  withDraft,
  type Writes,
} from "./stored.ts";

export { isCurrentWriter } from "./scope.ts";
export type { DraftScope } from "./scope.ts";
export type { SkillDraft } from "./stored.ts";

type DraftState = {
  buckets: DraftBuckets;
  scope: DraftScope;
  /** Of the account and device that the page works with, by composer. */
  draftsByConv: DraftBucket["drafts"];
  skillsByConv: DraftBucket["skills"];
  /** Some drafts are only in this window: the computer's storage is full or can't be used. */
  persistenceFailed: boolean;

  /**
   * False when the account has changed since the scope was captured. Otherwise the draft is taken, also while it
   * can't be stored. The scope is that of now unless the text has been on its way for a while.
   */
  setDraft: (composer: string, text: string, scope?: DraftScope) => boolean;
  setSkillDraft: (composer: string, skill: SkillDraft, scope: DraftScope) => boolean;
  setDraftWithSkill: (composer: string, text: string, skill: SkillDraft, scope: DraftScope) => boolean;
  clearAll: () => void;
};

type Place = { scope: string; composer: string };
const without = <One extends Place>(places: readonly One[], others: readonly Place[]): One[] =>
  places.filter((one) => !others.some(({ scope, composer }) => one.scope === scope && one.composer === composer));

/** The composers whose drafts this window hasn't been able to store. */
let unstored: Place[] = [];

let written = 0;
/** What all have written, as far as this window knows. */
let known: Writes = {};
/** What this window has stored, each with the number and the time of its last write. */
let stored: (Place & { write: number; at: number })[] = [];
/** The composers whose text comes from another window. */
const fromOthers = new Set<string>();
export const isFromOtherWindow = (composer: string): boolean => fromOthers.has(composer);
/** By then all windows have heard of a write. */
const HEARD_MS = 1000;

const shown = (buckets: DraftBuckets, scope: DraftScope) => {
  const { drafts, skills } = buckets[scopeKey(scope) ?? ""] ?? emptyBucket;
  return { buckets, scope, draftsByConv: drafts, skillsByConv: skills };
};

/** What the user has typed and not sent. It outlasts everything but a sign-out. */
export const useDraftStore = create<DraftState>((set, get) => {
  function take(composer: string, scope: DraftScope, change: (draft: Draft) => Draft): boolean {
    const bucket = scopeKey(scope);
    if (!composer || !bucket || !isCurrentWriter(scope)) return false;
    const { buckets, persistenceFailed } = get();
    const changed = withDraft(buckets, bucket, composer, change(draftIn(buckets, bucket, composer)));
    const place = { scope: bucket, composer };
    fromOthers.delete(composer);
    unstored = storeChanges(changed, [place, ...without(unstored, [place])]);
    set({ ...shown(changed, get().scope), persistenceFailed: unstored.length > 0 });
    if (unstored.length > 0 && !persistenceFailed) {
      const text = t("chat:inputBar.draftOnlyHere");
      tellUser("warning", text, { id: text });
    }
    return true;
  }

  return {
    ...shown(loadBuckets(), draftScopeAfter()),
    persistenceFailed: false,
    setDraft: (composer, text, scope = captureDraftScope()) => take(composer, scope, (draft) => ({ ...draft, text })),
    setSkillDraft: (composer, skill, scope) => take(composer, scope, (draft) => ({ ...draft, skill })),
    setDraftWithSkill: (composer, text, skill, scope) => take(composer, scope, () => ({ text, skill })),
    clearAll: () => {
      unstored = [];
      stored = [];
      storeBuckets({});
      set({ ...shown({}, get().scope), persistenceFailed: false });
    },
  };
});

/**
 * Other windows store their drafts in the same place, so only these composers are changed there. Answers those that
 * found no room.
 */
function storeChanges(buckets: DraftBuckets, changes: Place[]): Place[] {
  const { writes, ...before } = loadDrafts();
  let all = before.buckets;
  const refused = changes.filter(({ scope, composer }) => {
    const next = withDraft(all, scope, composer, draftIn(buckets, scope, composer));
    if (!validBuckets(next)) return true;
    all = next;
    return false;
  });
  try {
    const write = written + 1;
    const { [WINDOW]: _before, ...others } = { ...known, ...writes };
    known = { ...others, [WINDOW]: write };
    storeBuckets(all, known);
    written = write;
    const taken = without(changes, refused);
    stored = [...without(stored, taken), ...taken.map((place) => ({ ...place, write, at: Date.now() }))];
    return refused;
  } catch {
    return changes;
  }
}

export const captureDraftScope = (): DraftScope => draftScopeAfter(useDraftStore.getState().scope);

/** Whether the page still works with the account and the device of the scope. */
export const isDraftScopeActive = (scope: DraftScope): boolean => sameScope(scope, captureDraftScope());

function draftOf(composer: string, scope = captureDraftScope()): Draft | undefined {
  const key = scopeKey(scope);
  return key && isCurrentWriter(scope) ? draftIn(useDraftStore.getState().buckets, key, composer) : undefined;
}
export const getDraft = (composer: string, scope?: DraftScope): string => draftOf(composer, scope)?.text ?? "";
export const getSkillDraft = (composer: string, scope: DraftScope): SkillDraft | undefined =>
  draftOf(composer, scope)?.skill;

/** Dictated words follow what stands there. */
export const withDictated = (draft: string, words: string): string =>
  draft.trim() === "" ? words : draft + (/\s$/.test(draft) ? "" : " ") + words;

export const appendToDraft = (composer: string, words: string, scope: DraftScope): boolean =>
  useDraftStore.getState().setDraft(composer, withDictated(getDraft(composer, scope), words), scope);

/** Turns to the drafts of another account or device. */
export function syncDraftScope(scope = captureDraftScope()): void {
  const { buckets, scope: before } = useDraftStore.getState();
  if (!sameScope(scope, before)) useDraftStore.setState(shown(buckets, scope));
}

/**
 * A window that writes at the same moment doesn't know of this one's last words, and puts the text before them in their
 * place. They are stored again. After a sign-out nothing tells who had written, and nothing comes back.
 */
function storeOverwritten(buckets: DraftBuckets): void {
  const { writes } = loadDrafts();
  known = { ...known, ...writes };
  if (!writes) stored = [];
  const seen = writes?.[WINDOW];
  // Who has only just begun to write isn't known to the others, and who wrote long ago may be forgotten.
  const overwritten = stored.filter(({ write, at }) =>
    seen === undefined ? Date.now() - at < HEARD_MS : write > seen,
  );
  if (overwritten.length > 0) unstored = storeChanges(buckets, [...overwritten, ...without(unstored, overwritten)]);
}

/** What other windows have stored, and what this one couldn't store. */
function reload(): void {
  const { buckets, draftsByConv: before } = useDraftStore.getState();
  storeOverwritten(buckets);
  const merged = unstored.reduce(
    (all, { scope, composer }) => withDraft(all, scope, composer, draftIn(buckets, scope, composer)),
    loadBuckets(),
  );
  const now = shown(merged, captureDraftScope());
  for (const [composer, text] of Object.entries(now.draftsByConv))
    if (text !== before[composer]) fromOthers.add(composer);
  useDraftStore.setState({ ...now, persistenceFailed: unstored.length > 0 });
}

/** Runs once in every page. */
export function startChatDraftScopeLifecycle(): () => void {
  const life = new Scope();
  const sync = () => syncDraftScope();
  life.add(useConnectionStore.subscribe(sync));
  life.add(useAuthStore.subscribe(sync));
  life.add(subscribeRegion(sync));
  life.add(subscribeSessionEpochBoundary(reload));
  life.add(signOutSteps.fill("dropDrafts", () => useDraftStore.getState().clearAll()));
  listen(life, window, "storage", ({ key }) => {
    if (key === STORAGE_KEYS.chatDrafts || key === null) reload();
  });
  // Other windows may have written, or sent what was there, since the first screen was drawn.
  reload();
  return () => life.end();
}
