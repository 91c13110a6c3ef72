import { type ComponentType, memo, type ReactNode, useMemo } from "react";
import { splitTableCells } from "#src/utils/chat-text/markdown-tables.ts";
import { type Piece, useDrawing } from "./drawing.tsx";
import { isLongText } from "../long-text.tsx";
import { closeOpenMarks } from "./open-end.ts";
import { runningText } from "./long-paragraph.tsx";
import { inParts, useNearView } from "./near-view.tsx";
import { SoftRevealText } from "./soft-reveal.tsx";
import { type Alignment, alignmentsOf, type ColumnWidth, columnWidths, type TableLines } from "./table-rows.ts";

const MARKS = /[\\`*_~[\]<>&$!]|:\/\/|www\.|@|\/(?:data|volume1)\/|output\//;

const DrawnCell = (piece: Piece): ReactNode => useDrawing(piece, { isInline: true, pick: runningText });

/** Most cells hold a word or a number, which needs no parser. */
function CellText(piece: Piece) {
  const { isOpen, revealScope, isRevealing = false } = piece;
  if (MARKS.test(piece.text)) return <DrawnCell {...piece} />;
  const text = isOpen ? closeOpenMarks(piece.text) : piece.text;
  if (revealScope === undefined) return text;
  return <SoftRevealText text={text} scope={revealScope} structure="" active={isRevealing} />;
}

type RowProps = Piece & {
  alignments: Alignment[];
  columns: number;
  /** Given to the row of the headings. */
  widths?: ColumnWidth[];
};

const Row = memo(({ alignments, columns, widths, ...piece }: RowProps) => {
  const { text, isOpen, revealScope, isRevealing } = piece;
  const cells = splitTableCells(text).slice(0, columns);
  const Cell = widths ? "th" : "td";
  return (
    <tr>
      {Array.from({ length: columns }, (_, at) => {
        const isLast = at === cells.length - 1;
        return (
          <Cell key={at} style={{ textAlign: alignments[at], ...widths?.[at] }}>
            <CellText
              {...piece}
              text={cells[at] ?? ""}
              isOpen={isOpen && isLast}
              revealScope={revealScope && `${revealScope} ${at}`}
              isRevealing={isRevealing === true && isLast}
            />
          </Cell>
        );
      })}
    </tr>
  );
});

/** Of a long table, which is drawn in parts, as one reads it. */
const CELLS_AT_ONCE = 200;
const ROW_HEIGHT = 38;

type RowsProps = { texts: string[]; columns: number; children: () => ReactNode };

/** Rows that are drawn when they come near the view. */
function NearRows({ texts, columns, children }: RowsProps) {
  const { place, isNear } = useNearView<HTMLDivElement>();
  if (isNear) return children();
  return (
    <tr>
      <td colSpan={columns}>
        <div
          ref={place}
          className="far-rows markdown-unread"
          style={{ containIntrinsicBlockSize: texts.length * ROW_HEIGHT }}
        >
          {texts.join("\n")}
        </div>
      </td>
    </tr>
  );
}

/** A table whose finished rows stay as they are while it grows. */
export function TableBlock({ lines, ...piece }: Piece & { lines: TableLines }) {
  const { header, delimiter, rows } = lines;
  const { isOpen, manner, revealScope, isRevealing } = piece;
  const Table = manner.components.table as ComponentType<{ children: ReactNode }>;
  const alignments = useMemo(() => alignmentsOf(delimiter), [delimiter]);
  const columns = splitTableCells(header).length;
  const shared = { ...piece, alignments, columns };
  const rowsAtOnce = isLongText(piece.text) ? Math.ceil(CELLS_AT_ONCE / columns) : rows.length || 1;
  const parts = inParts(rows, rowsAtOnce);
  const scopeOf = (row: number) => revealScope && `${revealScope} ${row}`;
  return (
    <Table>
      <thead>
        <Row
          {...shared}
          text={header}
          widths={columnWidths(lines)}
          isOpen={false}
          revealScope={scopeOf(0)}
          isRevealing={false}
        />
      </thead>
      {parts.map((own, part) => {
        const first = part * rowsAtOnce;
        const draw = () =>
          own.map((text, at) => {
            const isLast = first + at === rows.length - 1;
            const reveal = { revealScope: scopeOf(first + at + 1), isRevealing: isRevealing === true && isLast };
            return <Row key={at} {...shared} {...reveal} text={text} isOpen={isOpen && isLast} />;
          });
        return (
          <tbody key={part}>
            {part === 0 ? (
              draw()
            ) : (
              <NearRows texts={own} columns={columns}>
                {draw}
              </NearRows>
            )}
          </tbody>
        );
      })}
    </Table>
  );
}
