import { MarkdownContent } from "#src/components/workspace/chat-content/index.ts";
import { FileTextView } from "./file-text-view.tsx";
import type { KindInputs } from "./kind-inputs.ts";

/** Drawing costs more than reading here. */
const PIECE_BYTES = 64 * 1024;

export function MarkdownPreview(file: KindInputs) {
  return (
    <FileTextView {...file} pieceBytes={PIECE_BYTES}>
      {(text, isWhole) => (
        <div className="mx-auto max-w-170">
          <MarkdownContent content={text} typography="chat" streaming={!isWhole} untrustedExternalContent />
        </div>
      )}
    </FileTextView>
  );
}
