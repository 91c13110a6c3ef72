import { Component, memo, type ReactNode } from "react";
import { OPENING_FENCE } from "#src/utils/chat-text/code-ranges.ts";
import { isLongText } from "../long-text.tsx";
import { CodeBlock } from "./code-block.tsx";
import { type Piece, useDrawing } from "./drawing.tsx";
import { ListBlock } from "./list-block.tsx";
import { LongParagraph } from "./long-paragraph.tsx";
import { PlainText } from "./plain-text.tsx";
import { kindOf } from "./split-blocks.ts";
import { TableBlock } from "./table-block.tsx";
import { tableLines } from "./table-rows.ts";
import { isCardFence } from "./variants.tsx";

const DrawnBlock = (piece: Piece): ReactNode => useDrawing(piece);

function TextBlock(piece: Piece) {
  const { text } = piece;
  return isLongText(text) && kindOf(text) === "text" ? <LongParagraph {...piece} /> : <DrawnBlock {...piece} />;
}

/** A fenced block needs no parser: between its fences everything is code. */
function FencedBlock({ text }: { text: string }) {
  const [opening = "", ...lines] = text.split("\n");
  const [fence = ""] = OPENING_FENCE.exec(opening) ?? [];
  const run = fence.trimStart();
  const last = lines.at(-1)?.trim() ?? "";
  if (last.length >= run.length && last === run[0]!.repeat(last.length)) lines.pop();
  const indent = new RegExp(`^ {0,${fence.length - run.length}}`);
  const language = /^[\w#+-]+/.exec(opening.slice(fence.length).trim())?.[0];
  return isCardFence(language) ? null : (
    <CodeBlock code={lines.map((line) => line.replace(indent, "")).join("\n")} language={language} />
  );
}

/** Its rows don't begin with a bar. */
const BARE_TABLE = /^[^\n|]*\|[^\n]*\n[ \t:-]*\|/;

function Block(piece: Piece) {
  const { text, isOpen } = piece;
  const kind = kindOf(text);
  if (kind === "fence") return <FencedBlock text={text} />;
  if (kind === "list") return <ListBlock {...piece} />;
  const mayBeTable = kind === "table" || (kind === "text" && BARE_TABLE.test(text));
  const lines = mayBeTable ? tableLines(text, isOpen) : "text";
  if (lines === "undecided" && kind === "table") return null;
  return typeof lines === "string" ? <TextBlock {...piece} /> : <TableBlock {...piece} lines={lines} />;
}

/** Keeps what can't be drawn from taking the reply with it. */
class BlockBoundary extends Component<{ text: string; children: ReactNode }, { failed?: string }> {
  override state: { failed?: string } = {};
  static getDerivedStateFromError = () => ({ failed: "" });
  override componentDidCatch(error: unknown) {
    console.warn("[markdown] a block can't be drawn and shows as plain text", error);
    this.setState({ failed: this.props.text });
  }
  override render() {
    const { text, children } = this.props;
    return this.state.failed === "" || this.state.failed === text ? <PlainText text={text} /> : children;
  }
}

/** One block of a reply. It is drawn again only when its own text changes. */
export const MarkdownBlock = memo((piece: Piece) => (
  <BlockBoundary text={piece.text}>
    <Block {...piece} />
  </BlockBoundary>
));
