import { CodeText, LongText, MAX_COLOURED_CHARS } from "#src/components/workspace/chat-content/index.ts";
import { FileTextView } from "./file-text-view.tsx";
import type { KindInputs } from "./kind-inputs.ts";

const PIECE_BYTES = 256 * 1024;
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
              <LongText text={text} isCode={!isProse} />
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
