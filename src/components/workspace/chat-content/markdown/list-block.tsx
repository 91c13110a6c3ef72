import type { ElementContent, Root } from "hast";
import { type CSSProperties, memo, type ReactNode, useMemo } from "react";
import { countLines, isLongText } from "../long-text.tsx";
import { type Piece, useDrawing } from "./drawing.tsx";
import { inParts, NearView } from "./near-view.tsx";
import { listItems } from "./split-blocks.ts";

/** The item out of its own little list, with whatever the parser put behind it. */
function itemOf({ children }: Root): ElementContent[] {
  const [list, ...others] = children.filter((node) => node.type === "element");
  const item = list?.children.find((node) => node.type === "element");
  return item ? [{ ...item, children: [...item.children, ...others] }] : [];
}
const Item = memo((piece: Piece): ReactNode => useDrawing(piece, { pick: itemOf }));

/** Of a long list, which is drawn in parts, as one reads them. */
const ITEMS_AT_ONCE = 100;

/** A list whose finished items stay as they are while it grows. */
export function ListBlock(piece: Piece) {
  const { text } = piece;
  const items = useMemo(() => listItems(text), [text]);
  const start = /^\s*(\d+)/.exec(text)?.[1];
  const first = start === undefined ? undefined : Number(start);
  if (!isLongText(text)) return <List {...piece} items={items} start={first} />;
  return (
    <div className="long-list">
      {inParts(items, ITEMS_AT_ONCE).map((own, part) => {
        const written = own.join("\n");
        return (
          <NearView key={part} text={written} height={`calc(${countLines(written)}lh + ${own.length * 4}px)`}>
            {() => (
              <List {...piece} items={own} start={first === undefined ? undefined : first + part * ITEMS_AT_ONCE} />
            )}
          </NearView>
        );
      })}
    </div>
  );
}

type ListProps = Piece & { items: string[]; start: number | undefined };

function List({ items, start, ...piece }: ListProps) {
  const { isOpen, revealScope, isRevealing } = piece;
  const Tag = start === undefined ? "ul" : "ol";
  const digits = String(start ?? "").length;
  return (
    <Tag
      dir="auto"
      start={start}
      style={digits > 2 ? ({ "--number": `calc(${digits}ch + 8px)` } as CSSProperties) : undefined}
    >
      {items.map((item, at) => {
        const isLast = at === items.length - 1;
        return (
          <Item
            key={at}
            {...piece}
            text={item}
            isOpen={isOpen && isLast}
            revealScope={revealScope && `${revealScope} ${at}`}
            isRevealing={isRevealing === true && isLast}
          />
        );
      })}
    </Tag>
  );
}
