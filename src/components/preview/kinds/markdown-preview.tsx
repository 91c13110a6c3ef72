import { MarkdownContent } from "#src/components/workspace/chat-content/index.ts";
import { FileTextView } from "./file-text-view.tsx";
import type { KindInputs } from "./kind-inputs.ts";

/** Nearly every file comes whole: where its links lead often stands at its end. */
const PIECE_BYTES = 512 * 1024;

/**
 * Facts about a file that programs write above its text; read as text, they would be its largest heading. After an
 * empty line it is text between two lines.
 */
const FACTS = /^---\r?\n(?=[\w-]+:)((?:(?!---).*\r?\n){0,199}?.+\r?\n)---[^\S\n]*(?:\n|$)/;
const withFactsApart = (text: string) => text.replace(FACTS, (_, facts: string) => `~~~~yaml\n${facts}~~~~\n`);

export function MarkdownPreview(file: KindInputs) {
  return (
    <FileTextView {...file} pieceBytes={PIECE_BYTES}>
      {(text) => (
        <div className="mx-auto max-w-170">
          <MarkdownContent content={withFactsApart(text)} typography="chat" untrustedExternalContent />
        </div>
      )}
    </FileTextView>
  );
}
