import type { PageViewport, PDFDocumentProxy } from "pdfjs-dist";
import type { CSSProperties } from "react";
import { isExternalAddress } from "#shared/external-addresses.ts";
import { isRecord } from "#shared/readers.ts";
import { useTranslation } from "#src/i18n/index.ts";

export type PageLink = { box: CSSProperties; address?: string; place?: unknown };

/** The links of a page that lead to another page of it or to an address that may be opened. */
export function linksOf(annotations: readonly unknown[], viewport: PageViewport): PageLink[] {
  return annotations.flatMap((annotation): PageLink[] => {
    if (!isRecord(annotation) || annotation["subtype"] !== "Link") return [];
    const { url, dest, rect } = annotation;
    const corners = Array.isArray(rect) ? rect.map(Number) : [];
    if (corners.length !== 4 || corners.some(Number.isNaN)) return [];
    const [left = 0, bottom = 0, right = 0, top = 0] = corners;
    const [x1 = 0, y1 = 0] = viewport.convertToViewportPoint(left, bottom).map(Number);
    const [x2 = 0, y2 = 0] = viewport.convertToViewportPoint(right, top).map(Number);
    const box = {
      left: Math.min(x1, x2),
      top: Math.min(y1, y2),
      width: Math.abs(x2 - x1),
      height: Math.abs(y2 - y1),
    };
    if (typeof url === "string") return isExternalAddress(url) ? [{ box, address: url }] : [];
    return dest ? [{ box, place: dest }] : [];
  });
}

/** The page that a place in the document lies on, from 0. */
async function pageOf(pdf: PDFDocumentProxy, place: unknown): Promise<number | undefined> {
  const found: unknown = typeof place === "string" ? await pdf.getDestination(place) : place;
  const page: unknown = Array.isArray(found) ? found[0] : undefined;
  if (typeof page === "number") return page;
  return isRecord(page) ? pdf.getPageIndex(page as { num: number; gen: number }) : undefined;
}

const LINK = "absolute cursor-pointer rounded-[2px] hover:bg-[#14586c]/10";

type PageLinksProps = { links: readonly PageLink[]; pdf: PDFDocumentProxy; onGoTo: (index: number) => void };

export function PageLinks({ links, pdf, onGoTo }: PageLinksProps) {
  const { t } = useTranslation();
  const follow = (place: unknown) =>
    void pageOf(pdf, place).then(
      (page) => page !== undefined && onGoTo(page),
      (error: unknown) => console.warn("[preview] a link leads nowhere", error),
    );
  return links.map(({ box, address, place }, at) =>
    address ? (
      <a
        key={at}
        href={address}
        title={address}
        aria-label={address}
        target="_blank"
        rel="noopener noreferrer"
        className={LINK}
        style={box}
      />
    ) : (
      <button
        key={at}
        type="button"
        aria-label={t("preview.pdf.follow")}
        className={LINK}
        style={box}
        onClick={() => follow(place)}
      />
    ),
  );
}
