import { toBase64 } from "#shared/base64.ts";
import { FileTextView } from "./file-text-view.tsx";
import type { KindInputs } from "./kind-inputs.ts";

/** A drawing can only be shown whole, so it is read in one piece. */
const LARGEST_DRAWING = 32 * 1024 * 1024;

const picturePage = (svg: string): string => {
  const address = `data:image/svg+xml;charset=utf-8;base64,${toBase64(new TextEncoder().encode(svg))}`;
  return `<!doctype html><style>html,body{height:100%;margin:0}body{display:grid;place-items:center}img{max-width:100%;max-height:100%;min-height:0;object-fit:contain}</style><img alt="" src="${address}">`;
};

/**
 * A picture that says how it is drawn. A few lines of it can ask for years of work, in which the browser hears nobody; in
 * a frame of its own it holds up only itself.
 */
export function DrawingPreview(file: KindInputs) {
  return (
    <FileTextView {...file} pieceBytes={LARGEST_DRAWING} isFramed>
      {(text, isWhole) =>
        isWhole ? (
          <div className="size-full p-6">
            <iframe
              title={file.filename}
              srcDoc={picturePage(text)}
              sandbox=""
              // Keys and clicks belong to what stands around the picture.
              tabIndex={-1}
              // Under a dark page the browser would put white behind a light one.
              className="pointer-events-none size-full border-0 scheme-light"
            />
          </div>
        ) : (
          <pre className="p-5 text-footnote whitespace-pre-wrap">{text}</pre>
        )
      }
    </FileTextView>
  );
}
