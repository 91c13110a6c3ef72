import { Fragment } from "react";
import { computeOcrBlocks, type OcrBlock, type OcrLine } from "./ocr-blocks.ts";
import type { Size } from "./photo-geometry.ts";

/** The words of a picture, unseen over it, so that they can be marked and copied. */
export function OcrLayer({ lines, size }: { lines: readonly OcrLine[]; size: Size }) {
  return (
    <div className="absolute inset-0" data-photo-text="">
      {computeOcrBlocks(lines, { natural: size, container: size }).map((block) => (
        <Fragment key={block.key}>
          <OcrBlockText block={block} />
          {/* Copied lines stay lines. */}
          <br className="select-text" />
        </Fragment>
      ))}
    </div>
  );
}

function OcrBlockText({ block: { text, left, top, width, height } }: { block: OcrBlock }) {
  /** The words are as wide here as in the picture. */
  const stretch = (words: HTMLSpanElement | null) => {
    if (!words) return;
    words.style.transform = "";
    if (words.offsetWidth > 0) words.style.transform = `scaleX(${width / words.offsetWidth})`;
  };
  return (
    <span
      ref={stretch}
      title={text}
      className="absolute origin-top-left cursor-text overflow-hidden rounded-[2px] bg-[#21809f]/25 whitespace-pre text-transparent select-text selection:bg-[rgb(255_159_10/0.5)] selection:text-transparent"
      style={{ left, top, height, lineHeight: `${height}px`, fontSize: Math.max(1, height * 0.86) }}
    >
      {text}
    </span>
  );
}
