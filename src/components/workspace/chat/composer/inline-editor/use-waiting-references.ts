import { type RefObject, useLayoutEffect, useRef } from "react";
import type { InlineFile, ReferencePlaces } from "./inline-context-editor.tsx";

/** References that stand in the text as soon as the editor that can show them has been loaded. */
export type WaitingReferences = {
  draftKey: string | undefined;
  files: readonly InlineFile[];
  places: ReferencePlaces;
  /** Where the text was left, if it was. */
  leftAt: number | undefined;
  /** Told where the caret stands when that editor takes the place of a text that is being written. */
  onHandOver: (caret: number) => void;
};

/** Where a place in a text is once the text has changed around it. What is written at the place comes after it. */
export function placeAfterEdit(place: number, before: string, now: string): number {
  let same = 0;
  while (same < place && before[same] === now[same]) same++;
  return same === place ? place : Math.max(same, place + now.length - before.length);
}

/** Who goes on writing meanwhile finds the references where they belong, and the caret where it was. */
export function useWaitingReferences(
  field: RefObject<HTMLTextAreaElement | null>,
  text: string,
  { draftKey, files, places, leftAt, onHandOver }: WaitingReferences,
): void {
  const shown = useRef({ draftKey, text, files });
  const handOver = useRef(onHandOver);
  useLayoutEffect(() => {
    const { text: before, files: known } = shown.current.draftKey === draftKey ? shown.current : { text, files };
    shown.current = { draftKey, text, files };
    handOver.current = onHandOver;
    const element = field.current;
    const caret = element && element === document.activeElement ? element.selectionStart : leftAt;
    for (const { path } of files) {
      const place = places.get(path);
      if (place === undefined) places.set(path, caret ?? text.length);
      // What comes back with its text has its place in it already.
      else if (before !== text && known.some((one) => one.path === path))
        places.set(path, placeAfterEdit(place, before, text));
    }
  });
  useLayoutEffect(
    () => () => {
      const element = field.current;
      if (element && element === document.activeElement) handOver.current(element.selectionEnd);
    },
    [field],
  );
}
