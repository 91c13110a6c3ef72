import { PptxViewer } from "@aiden0z/pptx-renderer";
import { useCallback, useEffect, useEffectEvent, useState } from "react";
import { isExternalAddress } from "#shared/external-addresses.ts";
import { useTranslation } from "#src/i18n/index.ts";
import type { KindInputs } from "../kind-inputs.ts";
import { openOfficePackage, repack } from "../package/open-office-package.ts";
import { useReadingPosition } from "../use-reading-position.ts";
import { UnsupportedPreview } from "../../unsupported-preview.tsx";
import { useWholeFile, WholeFileState } from "../whole-file/whole-file.tsx";
import { hasPlainColours } from "./plain-colours.ts";
import { applyParagraphRunDefaults } from "./paragraph-defaults.ts";
import "./deck.css";

const LARGEST_DECK = 128 * 1024 * 1024;

async function open(bytes: Uint8Array<ArrayBuffer>, signal: AbortSignal): Promise<ArrayBuffer> {
  const parts = await openOfficePackage(bytes, signal);
  if (!parts["ppt/presentation.xml"]) throw new Error("not a presentation");
  if (!hasPlainColours(parts)) throw new Error("a colour that is none");
  return applyParagraphRunDefaults(repack(parts).slice().buffer);
}

/** The slides of a presentation, one below the other. */
export function DeckPreview(file: KindInputs) {
  const { content, failure, progress, tryAgain } = useWholeFile(file, LARGEST_DECK, open);
  if (!content) return <WholeFileState file={file} failure={failure} progress={progress} onRetry={tryAgain} />;
  return <Slides file={file} deck={content} />;
}

function Slides({ file, deck }: { file: KindInputs; deck: ArrayBuffer }) {
  const { t } = useTranslation();
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const [holder, setHolder] = useState<HTMLElement | null>(null);
  const [hasFailed, setFailed] = useState(false);
  useReadingPosition(file, scroller, holder);
  const goToStart = useEffectEvent((viewer: PptxViewer) => {
    if (file.startPage) void viewer.goToSlide(file.startPage - 1, { block: "start" });
  });

  useEffect(() => {
    if (!scroller || !holder) return undefined;
    const left = new AbortController();
    const viewer = new PptxViewer(holder, {
      scrollContainer: scroller,
      fitMode: "contain",
      lazySlides: true,
      pdfjs: false,
      onSlideError: (index, error) => console.warn(`[preview] slide ${index + 1} can't be drawn`, error),
    });
    const draw = async () => {
      try {
        const listOptions = { windowed: true, initialSlides: 3 };
        await viewer.open(deck, { renderMode: "list", listOptions, lazySlides: true, signal: left.signal });
        if (!left.signal.aborted) goToStart(viewer);
      } catch (error) {
        if (left.signal.aborted) return;
        console.warn("[preview] a presentation can't be drawn", error);
        setFailed(true);
      }
    };
    void draw();
    return () => {
      left.abort();
      viewer.destroy();
    };
  }, [deck, scroller, holder]);

  /** A slide may lead to web pages, and nowhere else. */
  const guard = useCallback((event: Event) => {
    const link = event.target instanceof Element ? event.target.closest("a") : null;
    if (link && !isExternalAddress(link.href)) event.preventDefault();
  }, []);
  useEffect(() => {
    holder?.addEventListener("click", guard, true);
    return () => holder?.removeEventListener("click", guard, true);
  }, [holder, guard]);

  if (hasFailed) return <UnsupportedPreview {...file} />;
  return (
    <div
      ref={setScroller}
      role="group"
      aria-label={t("preview.deck.slides")}
      // Without a place in the tab order, the keyboard couldn't scroll here.
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex
      tabIndex={0}
      // As with all pages that are made to fit: the scrollbar must not change their width, and by it the need for itself.
      className="h-full overflow-auto bg-canvas in-data-on-sheet:bg-transparent px-6 py-3 -outline-offset-3 [scrollbar-gutter:stable]"
    >
      <div ref={setHolder} className="deck-slides mx-auto max-w-240 text-[#000]" />
    </div>
  );
}
