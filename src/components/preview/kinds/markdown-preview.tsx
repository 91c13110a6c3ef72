import { MarkdownContent } from "#src/components/workspace/chat-content/index.ts";
import { FileTextView } from "./file-text-view.tsx";
import type { KindInputs } from "./kind-inputs.ts";

/** Nearly every file comes whole: what is added to a long text would draw its end anew, under the eyes of the reader. */
const PIECE_BYTES = 2 * 1024 * 1024;

export function MarkdownPreview(file: KindInputs) {
  return (
    <FileTextView {...file} pieceBytes={PIECE_BYTES}>
      {(text) => (
        <div className="mx-auto max-w-170">
          <MarkdownContent content={text} typography="chat" untrustedExternalContent />
        </div>
      )}
    </FileTextView>
  );
}
