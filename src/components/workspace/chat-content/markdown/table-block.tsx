import type { ElementContent, Root } from "hast";
import { type ComponentType, memo, type ReactNode, useMemo } from "react";
import { splitTableCells } from "#src/utils/chat-text/markdown-tables.ts";
import { type Piece, useDrawing } from "./drawing.tsx";
import { SoftRevealText } from "./soft-reveal.tsx";
import { type Alignment, alignmentsOf, type ColumnWidth, columnWidths, type TableLines } from "./table-rows.ts";

const MARKS = /[\\`*_~[\]<>&$!]|:\/\/|www\.|@|\/(?:data|volume1)\/|output\//;

const runningText = ({ children: [paragraph] }: Root): ElementContent[] =>
  paragraph?.type === "element" ? paragraph.children : [];
const DrawnCell = (piece: Piece): ReactNode => useDrawing(piece, { isInline: true, pick: runningText });

/** Most cells hold a word or a number, which needs no parser. */
function CellText(piece: Piece) {
  const { text, revealScope, isRevealing = false } = piece;
  if (MARKS.test(text)) return <DrawnCell {...piece} />;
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

/** A table whose finished rows stay as they are while it grows. */
export function TableBlock({ lines, ...piece }: Piece & { lines: TableLines }) {
  const { header, delimiter, rows } = lines;
  const { isOpen, manner, revealScope, isRevealing } = piece;
  const Table = manner.components.table as ComponentType<{ children: ReactNode }>;
  const alignments = useMemo(() => alignmentsOf(delimiter), [delimiter]);
  const shared = { ...piece, alignments, columns: splitTableCells(header).length };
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
      <tbody>
        {rows.map((text, at) => {
          const isLast = at === rows.length - 1;
          const reveal = { revealScope: scopeOf(at + 1), isRevealing: isRevealing === true && isLast };
          return <Row key={at} {...shared} {...reveal} text={text} isOpen={isOpen && isLast} />;
        })}
      </tbody>
    </Table>
  );
}
