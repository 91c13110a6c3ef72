import { DrawingFrame } from "../device-picture.tsx";
import { FileTextView } from "./file-text-view.tsx";
import type { KindInputs } from "./kind-inputs.ts";

/** A drawing can only be shown whole, so it is read in one piece. */
const LARGEST_DRAWING = 32 * 1024 * 1024;

export function DrawingPreview(file: KindInputs) {
  return (
    <FileTextView {...file} pieceBytes={LARGEST_DRAWING} isFramed>
      {(text, isWhole) =>
        isWhole ? (
          <div className="size-full p-6">
            <DrawingFrame
              title={file.filename}
              svg={new TextEncoder().encode(text)}
              type="image/svg+xml;charset=utf-8"
            />
          </div>
        ) : (
          <pre className="p-5 text-footnote whitespace-pre-wrap">{text}</pre>
        )
      }
    </FileTextView>
  );
}
