import type { PDFDocumentProxy } from "pdfjs-dist";
import { useCallback, useEffect, useRef, useState } from "react";
import { Virtualizer, type VirtualizerHandle } from "virtua";
import { Button } from "#src/components/ui/button.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { useElementWidth } from "#src/hooks/use-element-width.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { FindHighlightStyle } from "../../find/paint.tsx";
import type { KindInputs } from "../kind-inputs.ts";
import { failureOf, WholeFileState, type WholeFileFailure } from "../whole-file/whole-file.tsx";
import { openPdf } from "./open-pdf.ts";
import { FALLBACK_PAGE_ASPECT, PAGE_RENDER_WIDTH, PAGE_ROW_PADDING, pageHeight, PdfPageRow } from "./pdf-page-row.tsx";
import { useMarkedPages } from "./use-marked-pages.ts";
import { usePdfCopy } from "./use-pdf-copy.ts";
import { usePdfFind } from "./use-pdf-find.ts";
import { usePdfPlace } from "./use-pdf-place.ts";
import "./pdf.css";

/** At the sides of a page together. */
const SIDES = 48;

type Opened = { pdf: PDFDocumentProxy; height: number };

const isNoPdf = (error: unknown): boolean => error instanceof Error && /^(?:InvalidPDF|Format)/.test(error.name);
const isLocked = (error: unknown): boolean => error instanceof Error && error.name.startsWith("Password");

type Opening = { attempt: object; opened?: Opened; failure?: WholeFileFailure };

function usePdf({ client, path }: KindInputs) {
  const [attempt, setAttempt] = useState({});
  const [opening, setOpening] = useState<Opening>({ attempt });
  useEffect(() => {
    const left = new AbortController();
    const { signal } = left;
    const fail = (error: unknown) => {
      if (signal.aborted) return;
      console.warn("[preview] a document can't be read", error);
      setOpening({ attempt, failure: isNoPdf(error) ? "damaged" : isLocked(error) ? "locked" : failureOf(error) });
    };
    const open = async () => {
      const { pdf } = await openPdf(client, path, signal, fail);
      const first = await pdf.getPage(1);
      const height =
        pageHeight(first.getViewport({ scale: 1 })) ?? Math.floor(PAGE_RENDER_WIDTH * FALLBACK_PAGE_ASPECT);
      if (!signal.aborted) setOpening({ attempt, opened: { pdf, height } });
    };
    open().catch(fail);
    return () => left.abort();
  }, [client, path, attempt]);
  const { opened, failure } = opening.attempt === attempt ? opening : {};
  return { opened, failure, tryAgain: () => setAttempt({}) };
}

/** A PDF, page below page. Paper stays white. */
export function PdfPreview(file: KindInputs) {
  const { t } = useTranslation();
  const { opened, failure, tryAgain } = usePdf(file);
  const list = useRef<VirtualizerHandle>(null);
  const scroller = useRef<HTMLDivElement>(null);
  const [root, setRoot] = useState<HTMLDivElement | null>(null);
  const width = useElementWidth(root);
  const isLost = failure && (failure === "changed" ? "changed" : "failed");
  const name = usePdfFind(opened?.pdf, file.find, root, list, isLost);
  const onScroll = usePdfPlace(file, list, opened !== undefined && width !== undefined);
  const marked = useMarkedPages(root);
  usePdfCopy(opened?.pdf, root);
  const goTo = useCallback((index: number) => list.current?.scrollToIndex(index, { align: "start" }), []);

  if (failure) {
    return (
      <div className="flex h-full flex-col justify-center">
        <WholeFileState file={file} failure={failure} progress={0} onRetry={tryAgain} />
        {failure === "changed" && file.sourceVersion && file.onParsedSourceChanged && (
          <Button variant="ghost" size="sm" className="mx-auto" onClick={file.onParsedSourceChanged}>
            {t("preview.find.reloadParsed")}
          </Button>
        )}
      </div>
    );
  }
  const scale = Math.min(1, ((width ?? PAGE_RENDER_WIDTH + SIDES) - SIDES) / PAGE_RENDER_WIDTH);
  const pages = Array.from({ length: opened?.pdf.numPages ?? 0 }, (_, index) => index);
  return (
    <div
      ref={(element) => {
        scroller.current = element;
        setRoot(element);
      }}
      // Without a place in the tab order, the keyboard couldn't scroll here.
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex
      tabIndex={0}
      // Pages are as high as they are wide. A scrollbar that took room only when it is needed could come and go for ever.
      className="h-full overflow-auto bg-canvas in-data-on-sheet:bg-transparent -outline-offset-3 [scrollbar-gutter:stable]"
    >
      <FindHighlightStyle name={name} />
      {!opened && (
        <Skeleton
          className="mx-auto mt-3 rounded-none bg-white shadow-sheet"
          style={{ width: PAGE_RENDER_WIDTH * scale, height: PAGE_RENDER_WIDTH * scale * FALLBACK_PAGE_ASPECT }}
        />
      )}
      {opened && width !== undefined && (
        <div data-preview-text="">
          <Virtualizer
            ref={list}
            scrollRef={scroller}
            data={pages}
            itemSize={opened.height * scale + PAGE_ROW_PADDING}
            bufferSize={600}
            keepMounted={marked}
            onScroll={onScroll}
          >
            {(index) => (
              <PdfPageRow
                key={index}
                pdf={opened.pdf}
                index={index}
                estimatedHeight={opened.height}
                scale={scale}
                onGoTo={goTo}
              />
            )}
          </Virtualizer>
        </div>
      )}
    </div>
  );
}
