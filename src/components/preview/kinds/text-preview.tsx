import { memo } from "react";
import { CodeText, MAX_COLOURED_CHARS } from "#src/components/workspace/chat-content/index.ts";
import { FileTextView } from "./file-text-view.tsx";
import type { KindInputs } from "./kind-inputs.ts";

const PIECE_BYTES = 256 * 1024;
const BLOCK_CHARS = 16 * 1024;
/** Running text, whose lines go on below when they are long. */
const PROSE = /\.(?:txt|log|csv|tsv)$|^[^.]+$/i;

/** Text as it stands in its file; code has its colours. */
export function TextPreview(file: KindInputs) {
  const { filename } = file;
  const isProse = PROSE.test(filename);
  return (
    <FileTextView {...file} pieceBytes={PIECE_BYTES}>
      {(text) => (
        <div className="markdown">
          <pre style={{ padding: 0, overflow: "visible", whiteSpace: isProse ? "pre-wrap" : "pre" }}>
            {isProse || text.length > MAX_COLOURED_CHARS ? (
              inBlocks(text).map((block, at) => <Block key={at} text={block} />)
            ) : (
              <CodeText code={text} language={languageOf(filename)} />
            )}
          </pre>
        </div>
      )}
    </FileTextView>
  );
}

const languageOf = (filename: string): string => filename.slice(filename.lastIndexOf(".") + 1).toLowerCase();

/** Only blocks in sight are laid out, so that a long text scrolls as lightly as a short one. */
const Block = memo(({ text }: { text: string }) => (
  <span className="block" style={{ contentVisibility: "auto", containIntrinsicBlockSize: "auto 6000px" }}>
    {text}
  </span>
));

/** Cuts at line ends, where a cut can't be seen; a line without an end is cut where it is too long. */
function inBlocks(text: string): string[] {
  const blocks: string[] = [];
  for (let at = 0; at < text.length;) {
    const lineEnd = text.indexOf("\n", at + BLOCK_CHARS);
    const end = lineEnd < 0 || lineEnd > at + 8 * BLOCK_CHARS ? at + 8 * BLOCK_CHARS : lineEnd + 1;
    blocks.push(text.slice(at, end));
    at = end;
  }
  return blocks;
}
