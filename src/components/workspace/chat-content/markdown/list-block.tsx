import type { ElementContent, Root } from "hast";
import { memo, type ReactNode, useMemo } from "react";
import { type Piece, useDrawing } from "./drawing.tsx";
import { listItems } from "./split-blocks.ts";

/** The item out of its own little list, with whatever the parser put behind it. */
function itemOf({ children }: Root): ElementContent[] {
  const [list, ...others] = children.filter((node) => node.type === "element");
  const item = list?.children.find((node) => node.type === "element");
  return item ? [{ ...item, children: [...item.children, ...others] }] : [];
}
const Item = memo((piece: Piece): ReactNode => useDrawing(piece, { pick: itemOf }));

/** A list whose finished items stay as they are while it grows. */
export function ListBlock(piece: Piece) {
  const { text, isOpen, revealScope, isRevealing } = piece;
  const items = useMemo(() => listItems(text), [text]);
  const start = /^\s*(\d+)/.exec(text)?.[1];
  const List = start === undefined ? "ul" : "ol";
  return (
    <List dir="auto" start={start === undefined ? undefined : Number(start)}>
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
    </List>
  );
}
