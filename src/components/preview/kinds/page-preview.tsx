import { safePage } from "../safe-page.ts";
import { FileTextView } from "./file-text-view.tsx";
import type { KindInputs } from "./kind-inputs.ts";

/** A page can only be shown whole, so it is read in one piece. */
const LARGEST_PAGE = 4 * 1024 * 1024;

/** A page as its author meant it. It may run its scripts and reach nothing else. */
export function PagePreview(file: KindInputs) {
  return (
    <FileTextView {...file} pieceBytes={LARGEST_PAGE} isFramed>
      {(text, isWhole) =>
        isWhole ? (
          <iframe
            title={file.filename}
            srcDoc={safePage(text)}
            sandbox="allow-scripts"
            className="size-full border-0 bg-white"
          />
        ) : (
          <pre className="p-5 text-footnote whitespace-pre-wrap">{text}</pre>
        )
      }
    </FileTextView>
  );
}
