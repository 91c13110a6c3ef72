import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useState } from "react";
import { flushSync } from "react-dom";
import type { CustomContainerComponentProps, CustomItemComponentProps } from "virtua";
import { Scope } from "#shared/scope.ts";
import { listen } from "#src/services/page/listen.ts";
import { isEditable } from "#src/utils/editable.ts";

/*
 * A list that draws only the rows near the view loses what is marked in others, and what isn't drawn isn't copied. So the
 * rows in which marked text begins and ends stay, and all between them are drawn for the moment in which it is copied.
 */

/** The rows of a list from the first to before the last. */
type Span = { from: number; to: number };

/** Of a list's drawn rows those over which text is marked, or the one from which the next press marks. */
export function markedRows<Row extends Element>(drawn: Iterable<Row>): Row[] {
  const selection = getSelection();
  if (!selection?.rangeCount) return [];
  const range = selection.getRangeAt(0);
  return [...drawn].filter((row) => range.intersectsNode(row));
}

/** The first and the last of some rows, which can be the same. */
export const endsOf = <Row,>(rows: readonly Row[]): Row[] => (rows.length > 1 ? [rows[0]!, rows.at(-1)!] : [...rows]);

type Rows = {
  /** Those that are drawn, in their order. */
  drawn: () => readonly Element[];
  count: number;
  numberOf: (row: Element) => number;
};

/** From where to where text is marked. What is marked beyond the drawn rows is marked to the end of the list. */
function markedSpan({ drawn, count, numberOf }: Rows): Span | undefined {
  const rows = drawn();
  const marked = markedRows(rows);
  const [first, last] = [marked[0], marked.at(-1)];
  if (!first || !last) return undefined;
  const range = getSelection()!.getRangeAt(0);
  const ends = document.createRange();
  ends.setStartBefore(first);
  ends.setEndAfter(last);
  const goesUp = first === rows[0] && range.compareBoundaryPoints(Range.START_TO_START, ends) < 0;
  const goesDown = last === rows.at(-1) && range.compareBoundaryPoints(Range.END_TO_END, ends) > 0;
  // Three presses mark the line above the list as far as the beginning of the first drawn row, and mean nothing of the list.
  ends.setEnd(range.endContainer, range.endOffset);
  if (goesUp && !goesDown && !ends.toString().trim()) return undefined;
  return { from: goesUp ? 0 : numberOf(first), to: goesDown ? count : numberOf(last) + 1 };
}

/** Has all marked rows drawn while they are copied, and then no longer, before anybody sees them. */
export function useCopiedRows(rows: Rows, draw: (marked: Span | undefined) => void): void {
  const onCopy = useEffectEvent(() => {
    const marked = getSelection()?.isCollapsed === false ? markedSpan(rows) : undefined;
    if (!marked) return;
    flushSync(() => draw(marked));
    // The browser takes the text only after all have heard of it.
    requestAnimationFrame(() => flushSync(() => draw(undefined)));
  });
  useEffect(() => {
    const life = new Scope();
    // What copies the text without its looks comes later.
    listen(life, document, "copy", () => onCopy(), { capture: true });
    return () => life.end();
  }, []);
}

/** Ctrl+A in a list marks the list. The browser would mark all that stands around it, too. */
export function useAllMarkedByKey(scroller: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const life = new Scope();
    listen(life, document, "keydown", (event) => {
      const { key, ctrlKey, metaKey, altKey, target, defaultPrevented } = event;
      if (key.toLowerCase() !== "a" || !(ctrlKey || metaKey) || altKey || defaultPrevented) return;
      if (isEditable(target) || !scroller.current?.contains(target as Node)) return;
      event.preventDefault();
      getSelection()?.selectAllChildren(scroller.current);
    });
    return () => life.end();
  }, [scroller]);
}

/** The rows that have to be drawn for the sake of what is marked, wherever the view is. */
export function useKeptRows(rows: Rows): { kept: readonly number[]; isCopying: boolean } {
  const [ends, setEnds] = useState<readonly number[]>([]);
  const [copied, setCopied] = useState<Span>();
  const look = useEffectEvent(() => {
    const now = endsOf(markedRows(rows.drawn())).map(rows.numberOf);
    setEnds((before) => (String(before) === String(now) ? before : now));
  });
  useEffect(() => {
    const life = new Scope();
    listen(life, document, "selectionchange", () => look());
    return () => life.end();
  }, []);
  useCopiedRows(rows, setCopied);
  const between = copied && Array.from({ length: copied.to - copied.from }, (_, at) => copied.from + at);
  return { kept: between ?? ends, isCopying: copied !== undefined };
}

const ROW = "data-list-row";
const NumberedRow = ({ index, ...row }: CustomItemComponentProps) => <div {...row} {...{ [ROW]: index }} />;

/** For a Virtualizer: the row with the focus stays drawn, wherever the view is, until another one has it. */
export function useFocusedRow(scroller: RefObject<HTMLElement | null>, count: number) {
  const [focused, setFocused] = useState(-1);
  useEffect(() => {
    const life = new Scope();
    listen(life, document, "focusin", ({ target }) => {
      const row = scroller.current?.contains(target as Node) ? (target as Element).closest(`[${ROW}]`) : null;
      setFocused(row ? Number(row.getAttribute(ROW)) : -1);
    });
    return () => life.end();
  }, [scroller]);
  return { item: NumberedRow, keepMounted: focused >= 0 && focused < count ? [focused] : [] };
}

/**
 * The browser marks a whole page as far as its last text, and with three presses a line as far as the next text in sight.
 * Without a beginning and an end of its own, that would be one of a drawn row, and not the first as long as that is hidden.
 */
const Edge = ({ at }: { at: "top-0" | "bottom-0" }) => (
  <span aria-hidden className={`absolute ${at}`}>
    <br />
  </span>
);
const RowsWithEnds = ({ children, ...box }: CustomContainerComponentProps) => (
  <div {...box}>
    <Edge at="top-0" />
    {children}
    <Edge at="bottom-0" />
  </div>
);

/** The same with text to copy: what is marked stays marked while one scrolls, and is copied whole. */
export function useMarkedRows(scroller: RefObject<HTMLElement | null>, count: number) {
  const drawn = () => [...(scroller.current?.querySelectorAll<HTMLElement>(`[${ROW}]`) ?? [])];
  const { kept, isCopying } = useKeptRows({ drawn, count, numberOf: (row) => Number(row.getAttribute(ROW)) });
  const focused = useFocusedRow(scroller, count);
  useAllMarkedByKey(scroller);
  // It hides rows until it knows their height, and what is hidden isn't copied.
  const show = useEffectEvent(() => drawn().forEach(({ style }) => (style.visibility = "visible")));
  useLayoutEffect(() => {
    if (isCopying) show();
  }, [isCopying]);
  return { as: RowsWithEnds, ...focused, keepMounted: [...focused.keepMounted, ...kept] };
}
