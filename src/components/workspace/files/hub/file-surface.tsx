import {
  type DragEvent,
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import type { NasFileItem } from "#shared/device-files.ts";
import { cn } from "#src/components/ui/class-names.ts";
import { isOverlayOpen } from "#src/components/ui/overlay/overlay-stack.ts";
import { Menu } from "#src/components/ui/menu/menu.tsx";
import type { MenuItem } from "#src/components/ui/menu/items.ts";
import { useElementWidth } from "#src/hooks/use-element-width.ts";
import { PhotoSelectionMarquee, usePhotoDragSelection } from "#src/components/workspace/photos/index.ts";
import { isComposing } from "#src/utils/composing.ts";
import { heightOf, layoutOf, placesIn, placesInView } from "./geometry.ts";
import type { Selected, useListSelection } from "./use-selection.ts";

type FileSurfaceProps = {
  label: string;
  total: number;
  rowAt: (index: number) => NasFileItem | undefined;
  isGrid: boolean;
  selection: ReturnType<typeof useListSelection>;
  /** An entry that has to be seen now; -1 for none. */
  shown?: number;
  /** These places are in view. */
  onView: (from: number, to: number) => void;
  renderEntry: (item: NasFileItem | undefined, state: { selected: boolean; waits: boolean }) => ReactNode;
  onOpen: (item: NasFileItem) => void;
  /** For the selected entries, or without any for the list itself. */
  menuOf: (items: readonly NasFileItem[]) => readonly MenuItem[];
  /** A key that does something with what is selected. True when it did. */
  onCommand: (command: Command, items: readonly NasFileItem[]) => boolean;
  onDragStart: (items: readonly NasFileItem[], event: DragEvent) => void;
  /** The folder into which a drop would go, at an entry or between them. */
  dropFolderOf: (item: NasFileItem | undefined, event: DragEvent) => string | undefined;
  onDrop: (folder: string, event: DragEvent) => void;
  header?: ReactNode;
  /** Stands before the entries. */
  arriving?: ReactNode;
};
export type Command = "copy" | "cut" | "paste" | "delete" | "rename";

const COMMANDS: Partial<Record<string, Command>> = { c: "copy", x: "cut", v: "paste" };
/** What is selected has its bar over the lower end. */
const BAR = 72;
/** Faster than this nobody looks at single pictures. */
const FLYING_PX_MS = 3;
const NOTHING_BEFORE: ReadonlySet<string> = new Set();
const FIRST_KEYS = new Set(["ArrowDown", "ArrowUp", "Home", "End", "PageDown", "PageUp"]);

/** A list of any length, of which only what is near the view is in the page. It has the keyboard itself. */
export function FileSurface(props: FileSurfaceProps) {
  const { label, total, rowAt, isGrid, selection, shown = -1, onView, renderEntry, onOpen, menuOf } = props;
  const id = useId();
  const scroller = useRef<HTMLDivElement>(null);
  const [body, setBody] = useState<HTMLElement | null>(null);
  const width = useElementWidth(body) ?? 0;
  const layout = layoutOf(width, isGrid);
  const [view, setView] = useState({ from: 0, to: 60, most: 60, waits: false });
  const [menu, setMenu] = useState<{ at: DOMRect; items: readonly MenuItem[]; byKey: boolean }>();
  const [dropFolder, setDropFolder] = useState<string>();
  const last = useRef({ top: 0, time: 0 });

  const look = (waits: boolean) => {
    const area = scroller.current;
    if (!area || width === 0) return;
    const next = placesInView(area.scrollTop, area.clientHeight, total, layout);
    setView((now) =>
      now.from === next.from && now.to === next.to && now.most === next.most && now.waits === waits
        ? now
        : { ...next, waits },
    );
    if (!waits) onView(next.from, next.to);
  };
  // The list has another length or shape, so other entries are in view.
  const shape = `${total} ${width} ${isGrid}`;
  const onShape = useEffectEvent((_now: string) => look(false));
  useLayoutEffect(() => onShape(shape), [shape]);
  const settling = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(settling.current), []);
  const onScroll = () => {
    bandProps.onScroll();
    const { top, time } = last.current;
    const now = performance.now();
    const to = scroller.current?.scrollTop ?? 0;
    last.current = { top: to, time: now };
    clearTimeout(settling.current);
    // What flies by isn't asked for.
    settling.current = setTimeout(() => look(false), 100);
    look(Math.abs(to - top) / Math.max(now - time, 1) > FLYING_PX_MS);
  };

  const reveal = (index: number) => {
    const area = scroller.current;
    if (!area || !body) return;
    const top = Math.floor(index / layout.columns) * layout.rowHeight + body.offsetTop;
    const sticky = isGrid ? 0 : body.offsetTop;
    if (top - sticky < area.scrollTop) area.scrollTop = top - sticky;
    else if (top + layout.rowHeight > area.scrollTop + area.clientHeight - BAR)
      area.scrollTop = top + layout.rowHeight - area.clientHeight + BAR;
  };
  const onShown = useEffectEvent((index: number) => index >= 0 && reveal(index));
  useEffect(() => void onShown(shown), [shown]);
  const indexAt = (event: { target: EventTarget }): number | undefined => {
    const element = (event.target as Element).closest<HTMLElement>("[data-place]");
    return element ? Number(element.dataset["place"]) : undefined;
  };
  const chosen = () => [...selection.selected.values()];

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.target !== event.currentTarget || isComposing(event.nativeEvent) || event.altKey) return;
    const isMod = event.ctrlKey || event.metaKey;
    const page = Math.max(Math.floor((scroller.current?.clientHeight ?? 0) / layout.rowHeight) - 1, 1) * layout.columns;
    const { focus } = selection;
    const places: Record<string, number> = {
      ArrowDown: focus + layout.columns,
      ArrowUp: focus - layout.columns,
      PageDown: focus + page,
      PageUp: focus - page,
      Home: 0,
      End: total - 1,
      ...(isGrid && { ArrowRight: focus + 1, ArrowLeft: focus - 1 }),
    };
    const next = places[event.key];
    const done = () => {
      event.preventDefault();
      event.stopPropagation();
    };
    if (next !== undefined && total > 0) {
      done();
      const index = Math.min(
        Math.max(selection.selected.size === 0 && event.key.startsWith("Arrow") ? focus : next, 0),
        total - 1,
      );
      selection.choose(index, { range: event.shiftKey });
      return reveal(index);
    }
    const item = rowAt(focus);
    if (event.key === "Enter" && !isMod && item && selection.selected.size === 1) {
      done();
      return onOpen(chosen()[0] ?? item);
    }
    if (event.key === " " && !isMod) {
      done();
      return selection.choose(focus, { toggle: true });
    }
    if (event.key === "Escape" && selection.selected.size > 0) {
      done();
      return selection.clear();
    }
    if (event.key === "ContextMenu" || (event.key === "F10" && event.shiftKey)) {
      done();
      const element = document.getElementById(`${id}-${focus}`) ?? event.currentTarget;
      return setMenu({ at: element.getBoundingClientRect(), items: menuOf(chosen()), byKey: true });
    }
    if (isMod && event.key.toLowerCase() === "a") {
      done();
      return selection.all();
    }
    const command = isMod
      ? COMMANDS[event.key.toLowerCase()]
      : { Delete: "delete" as const, F2: "rename" as const }[event.key];
    // Words that are marked somewhere are what is copied.
    if (!command || (command === "copy" && !(getSelection()?.isCollapsed ?? true))) return;
    if (props.onCommand(command, chosen())) done();
  };

  /** What a band is added to. */
  const chosenBefore = useRef<Selected>(new Map());
  const places = useMemo(() => ({ length: total, at: String, indexOf: Number }), [total]);
  const { containerProps: bandProps, marqueeRef } = usePhotoDragSelection({
    visibleIds: places,
    selectedIds: NOTHING_BEFORE,
    onSelectionChange: (touched) => selection.band(chosenBefore.current, [...touched].map(Number)),
    scrollRef: scroller,
    idsIn: ({ left, top, width, height }) => {
      const [x, y] = [left - (body?.offsetLeft ?? 0), top - (body?.offsetTop ?? 0)];
      return placesIn({ left: x, top: y, right: x + width, bottom: y + height }, total, layout).map(String);
    },
    isContinued: () => true,
  });
  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    chosenBefore.current = event.ctrlKey || event.metaKey || event.shiftKey ? selection.selected : new Map();
    bandProps.onPointerDown(event);
  };

  const onClick = (event: MouseEvent<HTMLElement>) => {
    const index = indexAt(event);
    if ((event.target as Element).closest("input, button, [role=columnheader]")) return;
    const isAdding = event.shiftKey || event.ctrlKey || event.metaKey;
    if (index === undefined) return isAdding ? undefined : selection.clear();
    scroller.current?.focus({ preventScroll: true });
    selection.choose(index, { range: event.shiftKey, toggle: event.ctrlKey || event.metaKey });
  };
  const onContextMenu = (event: MouseEvent<HTMLElement>) => {
    if ((event.target as Element).closest("input")) return;
    event.preventDefault();
    const index = indexAt(event);
    const item = index === undefined ? undefined : rowAt(index);
    const isChosen = item !== undefined && selection.selected.has(item.path);
    if (item && index !== undefined && !isChosen) selection.choose(index);
    const items = menuOf(item ? (isChosen ? chosen() : [item]) : []);
    setMenu({ at: new DOMRect(event.clientX, event.clientY, 0, 0), items, byKey: false });
  };
  const onDragOver = (event: DragEvent<HTMLElement>) => {
    const index = indexAt(event);
    const folder = props.dropFolderOf(index === undefined ? undefined : rowAt(index), event);
    setDropFolder(folder);
    if (folder !== undefined) event.preventDefault();
  };

  const closeMenu = () => {
    setMenu(undefined);
    scroller.current?.focus({ preventScroll: true });
  };
  const entries: ReactNode[] = [];
  let isOverEntry = false;
  for (let index = view.from; index < Math.min(view.to, total); index++) {
    const item = rowAt(index);
    const isSelected = item !== undefined && selection.selected.has(item.path);
    const isUnderDrop = item !== undefined && dropFolder === item.path;
    isOverEntry ||= isUnderDrop;
    const isWith = (other: number) => selection.selected.has(rowAt(other)?.path ?? "");
    entries.push(
      <div
        // What leaves the page at one end comes back into it at the other.
        key={index % view.most}
        id={`${id}-${index}`}
        role="row"
        aria-rowindex={index + 1}
        aria-selected={isSelected}
        aria-label={item?.filename}
        data-place={index}
        data-file-path={item?.path}
        className={cn(
          "absolute cursor-default select-none",
          isGrid ? "pr-4" : "@container flex items-center gap-3 px-3 text-small hover:bg-fill",
          !isGrid && (isSelected ? "bg-said hover:bg-said" : "rounded-control"),
          !isGrid && isSelected && !isWith(index - 1) && "rounded-t-control",
          !isGrid && isSelected && !isWith(index + 1) && "rounded-b-control",
          isUnderDrop && "bg-brand-soft outline-2 outline-accent",
          !isGrid &&
            index === selection.focus &&
            "group-focus-visible/files:z-1 group-focus-visible/files:ring-3 group-focus-visible/files:ring-ring",
        )}
        style={{
          top: Math.floor(index / layout.columns) * layout.rowHeight,
          left: (index % layout.columns) * layout.cellWidth,
          width: layout.cellWidth,
          height: layout.rowHeight,
        }}
      >
        {renderEntry(item, { selected: isSelected, waits: view.waits })}
      </div>,
    );
  }
  useEffect(() => {
    // Who has just come here has the focus nowhere, and means the list.
    const begin = (event: globalThis.KeyboardEvent) => {
      const isOurs = event.ctrlKey || event.metaKey ? event.key.toLowerCase() === "a" : FIRST_KEYS.has(event.key);
      if (event.target !== document.body || event.defaultPrevented || !isOurs || isOverlayOpen()) return;
      scroller.current?.focus({ preventScroll: true });
      if (scroller.current?.dispatchEvent(new KeyboardEvent(event.type, event)) === false) event.preventDefault();
    };
    addEventListener("keydown", begin);
    return () => removeEventListener("keydown", begin);
  }, []);
  return (
    <>
      <div
        ref={scroller}
        role="grid"
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the list has the keyboard for all its entries
        tabIndex={0}
        aria-label={label}
        aria-rowcount={total}
        aria-multiselectable
        aria-activedescendant={total > 0 ? `${id}-${selection.focus}` : undefined}
        data-file-list=""
        className="group/files relative min-h-0 flex-1 overflow-y-auto px-3 pb-20 outline-none"
        onScroll={onScroll}
        onKeyDown={onKeyDown}
        onPointerDown={onPointerDown}
        onDragStartCapture={bandProps.onDragStartCapture}
        onClick={onClick}
        onDoubleClick={(event) => {
          const item = rowAt(indexAt(event) ?? -1);
          if (item && !(event.target as Element).closest("input, button")) onOpen(item);
        }}
        onContextMenu={onContextMenu}
        onDragStart={(event) => {
          const item = rowAt(indexAt(event) ?? -1);
          if (item) props.onDragStart(selection.selected.has(item.path) ? chosen() : [item], event);
        }}
        onDragOver={onDragOver}
        onDragLeave={({ currentTarget, relatedTarget }) => {
          if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setDropFolder(undefined);
        }}
        onDrop={(event) => {
          if (dropFolder === undefined) return;
          event.preventDefault();
          setDropFolder(undefined);
          props.onDrop(dropFolder, event);
        }}
      >
        {props.header}
        {props.arriving}
        <div
          ref={setBody}
          role="rowgroup"
          className={cn("relative", isGrid && "mx-3 mt-1")}
          style={{ height: heightOf(total, layout) }}
        >
          {width > 0 && entries}
        </div>
        <PhotoSelectionMarquee elementRef={marqueeRef} />
      </div>
      {dropFolder !== undefined && !isOverEntry && (
        <div
          aria-hidden
          className="pointer-events-none absolute inset-0 z-20 rounded-card inset-ring-2 inset-ring-accent"
        />
      )}
      {menu && (
        <Menu
          open={menu.items.length > 0}
          items={menu.items}
          anchor={() => menu.at}
          placement="bottomLeft"
          sideOffset={2}
          focusFirst={menu.byKey}
          onDismiss={closeMenu}
          onSelect={(item) => {
            closeMenu();
            item.onClick?.();
          }}
        />
      )}
    </>
  );
}
