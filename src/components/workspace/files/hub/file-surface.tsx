import {
  type DragEvent,
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useId,
  useMemo,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import type { NasFileItem } from "#shared/device-files.ts";
import { cn } from "#src/components/ui/class-names.ts";
import { farPlace } from "#src/components/ui/far-place.ts";
import { isOverlayOpen } from "#src/components/ui/overlay/overlay-stack.ts";
import type { MenuItem } from "#src/components/ui/menu/items.ts";
import { useElementWidth } from "#src/hooks/use-element-width.ts";
import { PhotoSelectionMarquee, usePhotoDragSelection } from "#src/components/workspace/photos/index.ts";
import { isComposing } from "#src/utils/composing.ts";
import { isEditable } from "#src/utils/editable.ts";
import { RowPlaces } from "../rows/row-places.ts";
import { type Drawn, RowWindow, type RowWindowHandle } from "../rows/row-window.tsx";
import { menuLineOf, runMenuLine, useRowList } from "../rows/use-row-list.tsx";
import { letGoOfCutFiles, useCutFiles } from "./cut-files.tsx";
import { layoutOf, placesIn } from "./geometry.ts";
import type { Selected } from "./file-selection.ts";
import type { useFileSelection } from "./use-selection.ts";

type FileSurfaceProps = {
  label: string;
  total: number;
  rowAt: (index: number) => NasFileItem | undefined;
  isGrid: boolean;
  /** The entries lie in several folders, and say in which. */
  hasPlaces?: boolean;
  selection: ReturnType<typeof useFileSelection>;
  /** An entry that has to be seen now; -1 for none. */
  shown?: number;
  /** These places are in view. */
  onView: (from: number, to: number) => void;
  /** What there is to say of an entry besides its name, for who can't see it. */
  describe?: (item: NasFileItem) => string;
  renderEntry: (item: NasFileItem | undefined, state: { selected: boolean; waits: boolean }) => ReactNode;
  onOpen: (item: NasFileItem) => void;
  /** For the selected entries, or without any for the list itself. */
  menuOf: (items: readonly NasFileItem[]) => readonly MenuItem[];
  onDragStart: (items: readonly NasFileItem[], event: DragEvent) => void;
  /** The folder into which a drop would go, at an entry or between them. */
  dropFolderOf: (item: NasFileItem | undefined, event: DragEvent) => string | undefined;
  onDrop: (folder: string, event: DragEvent) => void;
  header?: ReactNode;
  /** Stands before the entries. */
  arriving?: ReactNode;
};

/** The columns stay at the upper end, and what is selected has its bar, of up to two lines, over the lower one. */
const COVERED = { above: 40, below: 96 };
const AHEAD = 320;
const NOTHING_BEFORE: ReadonlySet<string> = new Set();
const MODIFIERS = new Set(["Control", "Meta", "Shift", "Alt"]);
const NOTHING_HELD: readonly string[] = [];
const FIRST_KEYS = new Set(["ArrowDown", "ArrowUp", "Home", "End", "PageDown", "PageUp"]);

/** A list of any length, of which only what is near the view is in the page. It has the keyboard itself. */
export function FileSurface(props: FileSurfaceProps) {
  const {
    label,
    total,
    rowAt,
    isGrid,
    hasPlaces = false,
    selection,
    shown = -1,
    onView,
    renderEntry,
    onOpen,
    menuOf,
  } = props;
  const id = useId();
  const scroller = useRef<HTMLDivElement>(null);
  const [body, setBody] = useState<HTMLElement | null>(null);
  const width = useElementWidth(body) ?? 0;
  const layout = useMemo(() => layoutOf(width, isGrid, hasPlaces), [width, isGrid, hasPlaces]);
  const places = useMemo(() => new RowPlaces({ count: total, ...layout }), [total, layout]);
  const list = useRef<RowWindowHandle>(null);
  const isMeasured = width > 0;
  const inView = isMeasured ? shown : -1;
  const onShown = useEffectEvent((index: number) => index >= 0 && list.current?.reveal(index));
  useEffect(() => void onShown(inView), [inView]);
  const chosen = () => [...selection.selected.values()];
  const cutFiles = useCutFiles();
  const cut = useMemo(() => new Set(cutFiles.map(({ path }) => path)), [cutFiles]);
  const { indexAt, rowOf, openMenu, drop, dropProps, menu } = useRowList<NasFileItem>({
    area: scroller,
    rowAt,
    menuOf: (item) => {
      if (!item || !selection.selected.has(item.path)) return menuOf(item ? [item] : []);
      const lines = menuOf(chosen());
      return selection.isPartly
        ? lines.map((line) => (line.type === "divider" ? line : { ...line, disabled: true }))
        : lines;
    },
    dropFolderOf: props.dropFolderOf,
    onDrop: props.onDrop,
  });

  /** Keys that were pressed before the device had told all that is chosen. They are for all of it. */
  const held = useRef(NOTHING_HELD);
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.target !== event.currentTarget || isComposing(event.nativeEvent) || event.altKey) return;
    const isMod = event.ctrlKey || event.metaKey;
    const { focus } = selection;
    const targets: Record<string, number> = {
      ArrowDown: focus + layout.columns,
      ArrowUp: focus - layout.columns,
      ...(isGrid && { ArrowRight: focus + 1, ArrowLeft: focus - 1 }),
    };
    const rows = (scroller.current?.clientHeight ?? 0) / layout.rowHeight;
    const next = targets[event.key] ?? farPlace(event.key, focus, { count: total, columns: layout.columns, rows });
    const done = () => {
      event.preventDefault();
      event.stopPropagation();
    };
    const line = menuLineOf(event);
    if (line !== undefined && selection.isPartly) {
      done();
      return void (held.current = [...held.current, line]);
    }
    if (!MODIFIERS.has(event.key) && !event.repeat) held.current = NOTHING_HELD;
    if (next !== undefined && total > 0) {
      done();
      if (isMod && !event.shiftKey) {
        const index = Math.min(Math.max(next, 0), total - 1);
        selection.move(index);
        return list.current?.reveal(index);
      }
      const isFirst = selection.selected.size === 0 && !selection.isAwaited && event.key.startsWith("Arrow");
      const index = Math.min(Math.max(isFirst ? focus : next, 0), total - 1);
      selection.choose(index, { range: event.shiftKey });
      return list.current?.reveal(index);
    }
    const item = rowAt(focus);
    if (event.key === "Enter" && !isMod && item && selection.selected.size === 1) {
      done();
      return onOpen(chosen()[0] ?? item);
    }
    if (event.key === " ") {
      done();
      return selection.choose(focus, { toggle: true });
    }
    if (event.key === "Escape" && (selection.selected.size > 0 || cut.size > 0)) {
      done();
      if (cut.size > 0) letGoOfCutFiles();
      return selection.clear();
    }
    if (event.key === "ContextMenu" || (event.key === "F10" && event.shiftKey)) {
      done();
      // Beside what it is for: the keyboard may have gone on, and the view as well.
      const drawn = event.currentTarget.querySelector<HTMLElement>("[role=row][aria-selected=true]");
      const place =
        isChosen(focus) || selection.selected.size === 0 ? focus : Number(drawn?.dataset["row"] ?? firstChosen());
      if (isChosen(place)) flushSync(() => list.current?.reveal(place));
      const element = document.getElementById(`${id}-${place}`) ?? event.currentTarget;
      return openMenu(chosen()[0], element.getBoundingClientRect(), true);
    }
    if (isMod && event.key.toLowerCase() === "a") {
      done();
      return selection.all();
    }
    if (runMenuLine(line, () => menuOf(chosen()))) done();
  };
  const runHeld = useEffectEvent(() => {
    const lines = held.current;
    held.current = NOTHING_HELD;
    if (!selection.isCut) for (const line of lines) runMenuLine(line, () => menuOf(chosen()));
  });
  useEffect(() => {
    if (!selection.isPartly) runHeld();
  }, [selection.isPartly]);

  /** What a band is added to. */
  const chosenBefore = useRef<Selected>(new Map());
  const ids = useMemo(() => ({ length: total, at: String, indexOf: Number }), [total]);
  const { containerProps: bandProps, marqueeRef } = usePhotoDragSelection({
    visibleIds: ids,
    selectedIds: NOTHING_BEFORE,
    onSelectionChange: (touched) => selection.band(chosenBefore.current, [...touched].map(Number)),
    scrollRef: scroller,
    idsIn: ({ left, top, width, height }) => {
      const [x, y] = [left - (body?.offsetLeft ?? 0), top - (body?.offsetTop ?? 0)];
      return placesIn({ left: x, top: y, right: x + width, bottom: y + height }, total, layout).map(String);
    },
    isContinued: () => true,
  });
  const isByFinger = useRef(false);
  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    isByFinger.current = event.pointerType === "touch";
    held.current = NOTHING_HELD;
    const isAdding = event.ctrlKey || event.metaKey || event.shiftKey;
    if (isAdding && selection.isPartly) return;
    chosenBefore.current = isAdding ? selection.selected : new Map();
    bandProps.onPointerDown(event);
  };

  const onClick = (event: MouseEvent<HTMLElement>) => {
    const index = indexAt(event);
    if ((event.target as Element).closest("input, button, [role=columnheader]")) return;
    const isAdding = event.shiftKey || event.ctrlKey || event.metaKey;
    if (index === undefined) return isAdding ? undefined : selection.clear();
    scroller.current?.focus({ preventScroll: true });
    const item = rowAt(index);
    // A finger opens, and chooses once something is chosen. What it rests on is the first, and has its menu.
    if (isByFinger.current && item && selection.selected.size === 0) return onOpen(item);
    selection.choose(index, {
      range: event.shiftKey,
      toggle: event.ctrlKey || event.metaKey || isByFinger.current,
    });
  };
  const onContextMenu = (event: MouseEvent<HTMLElement>) => {
    if ((event.target as Element).closest("input")) return;
    event.preventDefault();
    const index = indexAt(event);
    const item = index === undefined ? undefined : rowAt(index);
    if (item && index !== undefined && !selection.selected.has(item.path)) selection.choose(index);
    openMenu(item, new DOMRect(event.clientX, event.clientY, 0, 0), false);
  };

  const isChosen = (index: number) => selection.selected.has(rowAt(index)?.path ?? "");
  const firstChosen = () => [...Array(total).keys()].findIndex(isChosen);
  const draw = (index: number, { top, key, isFlying }: Drawn) => {
    const item = rowAt(index);
    const isSelected = isChosen(index);
    const isDropTarget = item !== undefined && drop?.folder === item.path;
    return (
      <div
        key={key}
        id={`${id}-${index}`}
        role="row"
        aria-rowindex={index + 1}
        aria-selected={isSelected}
        aria-label={item?.filename}
        // oxlint-disable-next-line jsx-a11y/role-supports-aria-props -- newer than the linter's list, and for any role
        aria-description={item && props.describe?.(item)}
        data-row={index}
        data-file-path={item?.path}
        className={cn(
          "absolute cursor-default select-none",
          !isGrid && "@container flex items-center gap-3 px-3 text-small hover:bg-fill",
          !isGrid && (isSelected ? "bg-said hover:bg-said" : "rounded-control"),
          !isGrid && isSelected && !isChosen(index - 1) && "rounded-t-control",
          !isGrid && isSelected && !isChosen(index + 1) && "rounded-b-control",
          isDropTarget && "bg-brand-soft outline-2 outline-accent",
          item && cut.has(item.path) && "opacity-50",
          index === selection.focus &&
            !isDropTarget &&
            (isGrid
              ? "group-focus-visible/files:*:rounded-control group-focus-visible/files:*:outline-3 group-focus-visible/files:*:outline-offset-4 group-focus-visible/files:*:outline-ring"
              : "group-focus-visible/files:outline-3! group-focus-visible/files:-outline-offset-3 group-focus-visible/files:outline-ring!"),
        )}
        style={{
          top,
          left: (index % layout.columns) * layout.cellWidth,
          width: layout.cellWidth - layout.gap,
          height: layout.rowHeight,
        }}
      >
        {renderEntry(item, { selected: isSelected, waits: isFlying })}
      </div>
    );
  };
  useEffect(() => {
    // Who has just come here has the focus nowhere, and means the list.
    const begin = (event: globalThis.KeyboardEvent) => {
      const { key, target, defaultPrevented, ctrlKey, metaKey } = event;
      // On a button it would mark the words of the whole page.
      const meansAll = (ctrlKey || metaKey) && key.toLowerCase() === "a" && !isEditable(target);
      const isFirst = !ctrlKey && !metaKey && FIRST_KEYS.has(key) && target === document.body;
      if (defaultPrevented || !(meansAll || isFirst) || isOverlayOpen()) return;
      const grid = scroller.current;
      grid?.focus({ preventScroll: true });
      // Below the settings it can't have the focus, and isn't meant.
      if (!grid || document.activeElement !== grid) return;
      if (!grid.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault();
    };
    addEventListener("keydown", begin);
    return () => removeEventListener("keydown", begin);
  }, []);
  return (
    <>
      <div
        ref={scroller}
        role="grid"
        tabIndex={0}
        aria-label={label}
        aria-rowcount={total}
        aria-multiselectable
        aria-activedescendant={total > 0 ? `${id}-${selection.focus}` : undefined}
        data-file-list=""
        className="group/files relative min-h-0 flex-1 overflow-y-auto pr-[calc(12px-var(--scrollbar,0px))] pb-24 pl-3 outline-none [scrollbar-gutter:stable]"
        onScroll={bandProps.onScroll}
        onKeyDown={onKeyDown}
        onPointerDown={onPointerDown}
        onDragStartCapture={bandProps.onDragStartCapture}
        onClick={onClick}
        onDoubleClick={(event) => {
          const item = rowOf(event);
          if (item && !isByFinger.current && !(event.target as Element).closest("input, button")) onOpen(item);
        }}
        onContextMenu={onContextMenu}
        onDragStart={(event) => {
          const item = rowOf(event);
          if (item && selection.isPartly) event.preventDefault();
          else if (item) props.onDragStart(selection.selected.has(item.path) ? chosen() : [item], event);
        }}
        {...dropProps}
      >
        {props.header}
        {props.arriving}
        <div ref={setBody} role="rowgroup" className={cn(isGrid && "mx-3 mt-1")}>
          {isMeasured && (
            <RowWindow
              ref={list}
              places={places}
              ahead={AHEAD}
              covered={COVERED}
              keyAt={(index) => rowAt(index)?.path ?? `#${index}`}
              kept={shown}
              draw={draw}
              onView={onView}
            />
          )}
        </div>
        <PhotoSelectionMarquee elementRef={marqueeRef} />
      </div>
      {drop && drop.folder !== drop.row?.path && (
        <div
          aria-hidden
          className="pointer-events-none absolute inset-0 z-20 rounded-card inset-ring-2 inset-ring-accent"
        />
      )}
      {menu}
    </>
  );
}
