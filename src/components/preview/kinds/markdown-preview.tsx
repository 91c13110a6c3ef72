import { MarkdownContent } from "#src/components/workspace/chat-content/index.ts";
import { FileTextView } from "./file-text-view.tsx";
import type { KindInputs } from "./kind-inputs.ts";

/** Nearly every file comes whole: where its links lead often stands at its end. */
const PIECE_BYTES = 512 * 1024;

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
