import { useEffect, useEffectEvent, useRef, useState } from "react";
import { plainRecord, type Reader, readJson, record } from "#shared/readers.ts";
import { registerRendererExitCleanup } from "#src/services/page/page-exit.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { KeptText } from "#src/stores/chat/drafts/kept-text.ts";
import { joinTexts } from "#src/stores/chat/drafts/merge.ts";
import { formEntry, ownEntry } from "#src/stores/chat/drafts/own-entry.ts";
import { tellsWhatIsOpen } from "#src/stores/chat/kept/open-windows.ts";
import { tellOfBothTexts } from "#src/utils/both-texts.ts";
import { mergeTexts } from "#src/utils/merge-texts.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { storage } from "#src/utils/storage/index.ts";

const KEEP_MS = 1000;

/** Each window that has gone left a line. A form begins with one of them, the others wait for the next. */
const firstLine = (kept: KeptText): string => kept.text.split("\n", 1)[0] ?? "";
const dropLine = (kept: KeptText, line: string): void =>
  kept.write(
    kept.text
      .split("\n")
      .filter((other) => other !== line)
      .join("\n"),
  );

/** What stood in the form of this name when its session or its window ended, for the form to begin with. */
export const wordsLeftIn = <Words>(form: string, reader: Reader<Words>): Words | undefined =>
  readJson(firstLine(new KeptText(formEntry(form))), reader);

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

/** What the user has changed in a form, and what stood there before. */
export function changedFields(form: object, start: object) {
  const before = new Map<string, unknown>(Object.entries(start));
  const changed = Object.entries(form).filter(([name, value]) => !isSame(value, before.get(name)));
  if (changed.length === 0) return undefined;
  return {
    was: Object.fromEntries(changed.map(([name]) => [name, before.get(name)])),
    now: Object.fromEntries(changed),
  };
}

/**
 * What was changed in the form before. Where something else stands by now, that is newer, and stays; `texts` names the
 * fields with several lines, which then have the words of both.
 */
export function changesLeftIn<Words extends object>(
  form: string,
  reader: Reader<Words>,
  start: object,
  texts: readonly (keyof Words & string)[],
): Partial<Words> | undefined {
  const { was = {}, now = {} } = wordsLeftIn(form, record({ was: plainRecord, now: reader })) ?? {};
  const stands = new Map<string, unknown>(Object.entries(start));
  const changes = Object.entries<unknown>(now).flatMap(([name, text]): [string, unknown][] => {
    const [before, stored] = [was[name] ?? "", stands.get(name)];
    if (isSame(stored, was[name])) return [[name, text]];
    const isText = (texts as readonly string[]).includes(name);
    if (!isText || typeof text !== "string" || typeof before !== "string" || typeof stored !== "string") return [];
    // A form asks while it is drawn, when no notice can be.
    return [[name, mergeTexts(before, text, stored, () => queueMicrotask(tellOfBothTexts))]];
  });
  return changes.length > 0 ? (Object.fromEntries(changes) as Partial<Words>) : undefined;
}

/**
 * A session that ends by itself takes the page along, and so does a crash: then everything begins anew. What stands in a
 * form is kept until the form is opened again, or closed. `words` answers nothing where nothing was written, and never a
 * secret. The result keeps them at once, and settles when they would outlive everything.
 */
export function useKeptWords(form: string, words: () => unknown): () => Promise<void> {
  const [kept] = useState(() => new KeptText(formEntry(form)));
  const [taken] = useState(() => firstLine(kept));
  /** Of the lines there the one that stands in this form. */
  const line = useRef(taken);
  /** While it is being written no other window's form begins with it. */
  const [own] = useState(() => new KeptText(ownEntry(formEntry(form))));
  const onEnd = useEffectEvent(words);
  const due = useRef<ReturnType<typeof setTimeout>>(undefined);
  const keepNow = () => {
    due.current = undefined;
    const { sessionExpired, userInfo } = useAuthStore.getState();
    // A window that slept may not have heard yet that its user has signed out in another one.
    const isOver = sessionExpired || tokenStorage.getUserSub() !== userInfo?.sub;
    // Else nobody could tell that this window has gone.
    if (isOver || !tellsWhatIsOpen()) return;
    const written = words();
    own.write(written === undefined ? "" : JSON.stringify(written));
    dropLine(kept, line.current);
  };
  const keep = useEffectEvent(keepNow);
  useEffect(() => {
    // They stand in the form by now.
    keep();
    dropLine(kept, line.current);
    const endOfPage = registerRendererExitCleanup(() => keep());
    let last: { words: unknown } | undefined;
    const end = useAuthStore.subscribe(({ sessionExpired }, before) => {
      if (!sessionExpired || before.sessionExpired) return;
      const written = last ? last.words : onEnd();
      if (last) end();
      if (written !== undefined) {
        line.current = JSON.stringify(written);
        kept.write(joinTexts([line.current, kept.text]));
      }
      own.write("");
    });
    return () => {
      clearTimeout(due.current);
      endOfPage();
      const { isLoggedIn, sessionExpired } = useAuthStore.getState();
      // The workspace is drawn anew as soon as its session is gone, a moment before that is known to have expired.
      if (isLoggedIn && !sessionExpired && !tokenStorage.hasSession()) {
        last = { words: onEnd() };
        return;
      }
      end();
      own.write("");
      // Who has signed in again elsewhere went on here, and has closed the form since.
      if (!sessionExpired) dropLine(kept, line.current);
    };
  }, [kept, own]);
  // Whatever is written is drawn.
  useEffect(() => {
    due.current ??= setTimeout(() => keep(), KEEP_MS);
  });
  return () => {
    keepNow();
    return storage.onDisk();
  };
}
