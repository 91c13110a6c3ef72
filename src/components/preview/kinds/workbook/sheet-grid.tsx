import { type KeyboardEvent, memo, useMemo, useRef, useState } from "react";
import { Virtualizer, type VirtualizerHandle } from "virtua";
import { cn } from "#src/components/ui/class-names.ts";
import { farPlace } from "#src/components/ui/far-place.ts";
import { takeFocusOnceDrawn } from "#src/components/ui/overlay/focus.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { type Cell, useCopiedCells } from "../use-copied-cells.ts";
import { getColumnLabel, getColumnWidth } from "./columns.ts";

const ROW_PX = 26;
const NUMBER_PX = 52;
const FRAME = "border-r border-b border-line";

const isNumber = (text: string) => /^[-+]?[\d.,'’\s]+[%€$¥]?$/.test(text) && /\d/.test(text);

type SheetGridProps = { name: string; rows: readonly (readonly string[])[] };

/** The cells of a sheet. One of them is selected; the arrow keys go on from there. */
export function SheetGrid({ name, rows }: SheetGridProps) {
  const { t } = useTranslation();
  const columns = Math.max(1, ...rows.map(({ length }) => length));
  const widths = useMemo(
    () => Array.from({ length: columns }, (_, column) => getColumnWidth(rows, column)),
    [rows, columns],
  );
  const [selected, select] = useState<Cell>({ row: 0, col: 0 });
  const scroller = useRef<HTMLDivElement>(null);
  const list = useRef<VirtualizerHandle>(null);
  const all = [
    { row: 0, col: 0 },
    { row: rows.length - 1, col: columns - 1 },
  ] as const;
  useCopiedCells(scroller, (row, col) => rows[row]?.[col] ?? "", all, selected);

  const selectCell = (row: number, col: number, focus = false) => {
    const cell = {
      row: Math.max(0, Math.min(row, rows.length - 1)),
      col: Math.max(0, Math.min(col, columns - 1)),
    };
    select(cell);
    if (!focus) return;
    const find = () => scroller.current?.querySelector<HTMLElement>(`[data-sheet-cell="${cell.row}:${cell.col}"]`);
    if (!find()) list.current?.scrollToIndex(cell.row, { align: "nearest" });
    takeFocusOnceDrawn(find);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const { row, col } = selected;
    // The letters above the columns cover a row.
    const inView = (scroller.current?.clientHeight ?? 0) / ROW_PX - 1;
    const isFar = event.ctrlKey || event.metaKey;
    const steps: Record<string, [row: number, col: number]> = {
      ArrowUp: [isFar ? 0 : row - 1, col],
      ArrowDown: [isFar ? rows.length : row + 1, col],
      ArrowLeft: [row, isFar ? 0 : col - 1],
      ArrowRight: [row, isFar ? columns : col + 1],
      Home: [isFar ? 0 : row, 0],
      End: [isFar ? rows.length : row, columns],
      Enter: [row + (event.shiftKey ? -1 : 1), col],
    };
    const far = farPlace(event.key, row, { count: rows.length, rows: inView });
    const step = steps[event.key] ?? (far === undefined ? undefined : ([far, col] as const));
    if (!step || event.altKey) return;
    event.preventDefault();
    selectCell(...step, true);
  };

  if (!rows.length) return <p className="px-6 py-5 text-secondary">{t("preview.workbook.empty")}</p>;
  const template = `${NUMBER_PX}px ${widths.map((width) => `${width}px`).join(" ")}`;
  return (
    <div
      ref={scroller}
      role="grid"
      tabIndex={-1}
      aria-label={name}
      aria-rowcount={rows.length + 1}
      aria-colcount={columns + 1}
      className="h-full overflow-auto scroll-pt-7 scroll-pl-13 text-footnote outline-none"
      onKeyDown={onKeyDown}
    >
      <div data-preview-text="" className="w-max min-w-full">
        <div
          role="row"
          className="sticky top-0 z-2 grid bg-canvas text-caption text-secondary"
          style={{ gridTemplateColumns: template }}
        >
          <span className={cn(FRAME, "sticky left-0 bg-canvas")} />
          {widths.map((_, at) => (
            <span
              key={at}
              role="columnheader"
              className={cn(FRAME, "py-1 text-center", at === selected.col && "font-semibold text-primary")}
            >
              {getColumnLabel(at)}
            </span>
          ))}
        </div>
        <Virtualizer ref={list} scrollRef={scroller} startMargin={ROW_PX} itemSize={ROW_PX} data={rows}>
          {(row, index) => (
            <Row
              key={index}
              row={row}
              index={index}
              columns={columns}
              template={template}
              selected={index === selected.row ? selected.col : undefined}
              onSelect={selectCell}
            />
          )}
        </Virtualizer>
      </div>
    </div>
  );
}

type RowProps = {
  row: readonly string[];
  index: number;
  columns: number;
  template: string;
  /** The selected column, if the selected cell is in this row. */
  selected: number | undefined;
  onSelect: (row: number, col: number) => void;
};

const Row = memo(
  ({ row, index, columns, template, selected, onSelect }: RowProps) => (
    <div role="row" aria-rowindex={index + 2} className="grid" style={{ gridTemplateColumns: template }}>
      <span
        role="rowheader"
        className={cn(
          FRAME,
          "sticky left-0 z-1 bg-canvas py-1 text-center text-caption text-secondary tabular-nums",
          selected !== undefined && "font-semibold text-primary",
        )}
      >
        {index + 1}
      </span>
      {Array.from({ length: columns }, (_, at) => (
        // oxlint-disable-next-line jsx-a11y/click-events-have-key-events -- the grid has the keys
        <div
          key={at}
          role="gridcell"
          data-sheet-cell={`${index}:${at}`}
          aria-selected={selected === at}
          tabIndex={selected === at ? 0 : -1}
          className={cn(
            FRAME,
            "max-h-40 min-h-6.5 overflow-hidden px-2 py-1 wrap-anywhere whitespace-pre-wrap outline-none",
            isNumber(row[at] ?? "") && "text-right tabular-nums",
            selected === at && "inset-ring-2 inset-ring-accent",
          )}
          onClick={() => onSelect(index, at)}
        >
          {row[at]}
        </div>
      ))}
    </div>
  ),
  (one, other) => one.row === other.row && one.selected === other.selected && one.template === other.template,
);
