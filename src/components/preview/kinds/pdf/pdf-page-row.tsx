import { LoaderCircle } from "lucide-react";
import type { PDFDocumentProxy, PDFPageProxy, PageViewport } from "pdfjs-dist";
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { loadPdfjs } from "./load-pdfjs.ts";
import { type PageLink, PageLinks, linksOf } from "./page-links.tsx";

/** Every page is drawn this wide; a narrower view makes it smaller. */
export const PAGE_RENDER_WIDTH = 640;
/** Above and below a page together. */
export const PAGE_ROW_PADDING = 24;
/** A4, upright. */
export const FALLBACK_PAGE_ASPECT = 297 / 210;
/** Beyond this a page would only take more memory. */
const SHARPEST = 3;

/** The height of a page at that width; none for one that doesn't tell its size. */
export function pageHeight({ width, height }: { width: number; height: number }): number | undefined {
  return width > 0 && height > 0 ? Math.floor((PAGE_RENDER_WIDTH * height) / width) : undefined;
}

export const PagePlaceholder = ({ height }: { height: number }) => (
  <div className="absolute inset-x-0 top-0 grid place-items-center text-[#798286]" style={{ height }}>
    <LoaderCircle className="size-5 motion-turn" aria-hidden />
  </div>
);

type PdfPageRowProps = {
  pdf: PDFDocumentProxy;
  /** From 0. */
  index: number;
  estimatedHeight: number;
  /** How much smaller than its own width the view is. */
  scale: number;
  onGoTo: (index: number) => void;
};

/** A page with the text and the links that lie over it. It is drawn when it comes near the view. */
export function PdfPageRow({ pdf, index, estimatedHeight, scale, onGoTo }: PdfPageRowProps) {
  const { t } = useTranslation();
  const [height, setHeight] = useState(estimatedHeight);
  const [isDrawn, setDrawn] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const [links, setLinks] = useState<PageLink[]>([]);
  const sheet = useRef<HTMLDivElement>(null);

  useEffect(() => {
    const { current: holder } = sheet;
    if (!holder) return undefined;
    const { isOver, end } = ownLife();
    let stop = () => {};
    const draw = async () => {
      const page = await pdf.getPage(index + 1);
      if (isOver()) return;
      const size = page.getViewport({ scale: 1 });
      const measured = pageHeight(size);
      if (measured) setHeight(measured);
      const viewport = page.getViewport({ scale: PAGE_RENDER_WIDTH / (size.width || PAGE_RENDER_WIDTH) });
      const drawing = drawPage(page, viewport);
      stop = drawing.cancel;
      await drawing.done;
      if (isOver()) return;
      setDrawn(true);
      const layer = await textLayerOf(page, viewport);
      if (isOver()) return;
      holder.replaceChildren(drawing.canvas, layer);
      setLinks(linksOf(await page.getAnnotations({ intent: "display" }), viewport));
    };
    draw().catch((error: unknown) => {
      // A page that is scrolled away isn't drawn to its end.
      if (isOver()) return;
      console.warn("[preview] a page can't be drawn", error);
      if (!holder.childElementCount) setFailed(true);
    });
    return () => {
      end();
      stop();
      holder.replaceChildren();
    };
  }, [pdf, index]);

  return (
    <div data-find-page={index} className="flex justify-center px-6 py-3">
      <section
        aria-label={t("preview.find.pageName", { page: index + 1 })}
        className="pdf-page relative shrink-0 overflow-hidden bg-white shadow-sheet in-data-on-sheet:shadow-none"
        style={{ width: PAGE_RENDER_WIDTH, height, zoom: scale }}
      >
        {hasFailed ? (
          <p role="alert" className="px-6 py-5 text-small text-[#4a5459]">
            {t("loadFailed")}
          </p>
        ) : (
          !isDrawn && <PagePlaceholder height={height} />
        )}
        <div ref={sheet} />
        <PageLinks links={links} pdf={pdf} onGoTo={onGoTo} />
      </section>
    </div>
  );
}

function drawPage(page: PDFPageProxy, viewport: PageViewport) {
  const canvas = document.createElement("canvas");
  const sharpness = Math.min(SHARPEST, Math.max(1, devicePixelRatio));
  canvas.width = Math.floor(viewport.width * sharpness);
  canvas.height = Math.floor(viewport.height * sharpness);
  Object.assign(canvas.style, { display: "block", width: "100%" });
  const task = page.render({
    canvas,
    viewport,
    ...(sharpness > 1 && { transform: [sharpness, 0, 0, sharpness, 0, 0] }),
  });
  return { canvas, done: task.promise, cancel: () => task.cancel() };
}

async function textLayerOf(page: PDFPageProxy, viewport: PageViewport): Promise<HTMLElement> {
  const container = document.createElement("div");
  container.className = "textLayer";
  container.style.setProperty("--total-scale-factor", String(viewport.scale));
  // The search reads the same text, so that places in it are places here.
  const textContentSource = await page.getTextContent();
  // Its widths are measured in the file's language. In that of the interface, "sans-serif" may be another font.
  container.lang = textContentSource.lang ?? "";
  const { TextLayer } = await loadPdfjs();
  await new TextLayer({ textContentSource, container, viewport }).render();
  return container;
}
