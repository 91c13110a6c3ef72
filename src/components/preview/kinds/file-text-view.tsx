import { type ReactNode, useEffect, useRef } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { UnsupportedPreview } from "../unsupported-preview.tsx";
import type { KindInputs } from "./kind-inputs.ts";
import { type FileText, useFileText } from "./use-file-text.ts";

type FileTextViewProps = KindInputs & { pieceBytes: number; children: (text: string, isWhole: boolean) => ReactNode };

/** Scrolls through the text of a file, which is read on as the reader comes near its end. */
export function FileTextView({ pieceBytes, children, ...file }: FileTextViewProps) {
  const { t } = useTranslation();
  const read = useFileText(file, pieceBytes);
  const { text, next, isWhole, isCut, failure, readOn } = read;
  const scroller = useReadingPosition(file, read);

  if (!text && failure)
    return (
      <DataUnavailableState
        className="h-full"
        availability="failed"
        {...(failure === "missing" ? { message: t("preview.missing") } : { onAction: readOn })}
      />
    );
  if (text.includes("\0")) return <UnsupportedPreview {...file} />;
  return (
    // Without a place in the tab order, the keyboard couldn't scroll here.
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex
    <div ref={scroller} tabIndex={0} className="h-full overflow-auto px-6 py-5 -outline-offset-3">
      {!text && !isWhole && <SkeletonText lines={8} className="max-w-160" />}
      {!text && isWhole && <p className="text-secondary">{t("preview.empty")}</p>}
      {children(text, isWhole)}
      {text && !isWhole && <FurtherText key={next} hasFailed={failure !== undefined} readOn={readOn} />}
      {isCut && (
        <p role="status" className="mt-4 text-footnote text-secondary">
          {t("preview.partialContent", { size: formatBytes(next) })}
        </p>
      )}
    </div>
  );
}

/** What stands below the text read so far. It asks for more before the reader has come down to it. */
function FurtherText({ hasFailed, readOn }: { hasFailed: boolean; readOn: () => void }) {
  const { t } = useTranslation();
  const end = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (hasFailed || !end.current) return;
    const observer = new IntersectionObserver(
      ([seen]) => {
        if (!seen?.isIntersecting) return;
        observer.disconnect();
        readOn();
      },
      { root: end.current.parentElement, rootMargin: "0px 0px 1500px" },
    );
    observer.observe(end.current);
    return () => observer.disconnect();
  }, [hasFailed, readOn]);
  return (
    <div ref={end} role="status" className="flex items-center gap-3 py-4 text-footnote text-secondary">
      {t(hasFailed ? "loadFailed" : "loading")}
      {hasFailed && (
        <Button variant="outline" size="sm" onClick={readOn}>
          {t("retry")}
        </Button>
      )}
    </div>
  );
}

/** Brings the reader back to where they were, and tells where they are. */
function useReadingPosition(
  { initialReadingPosition = 0, onReadingPositionChange }: KindInputs,
  { text, isWhole }: FileText,
) {
  const scroller = useRef<HTMLDivElement>(null);
  const sought = useRef(initialReadingPosition);
  useEffect(() => {
    const element = scroller.current;
    if (!element || !text || !sought.current) return;
    element.scrollTop = sought.current;
    // Text that is still to come may be needed to get there.
    if (isWhole || Math.abs(element.scrollTop - sought.current) < 2) sought.current = 0;
  }, [text, isWhole]);

  useEffect(() => {
    const element = scroller.current;
    if (!element) return;
    const tell = () => sought.current || onReadingPositionChange?.(element.scrollTop);
    const letGo = () => (sought.current = 0);
    element.addEventListener("scroll", tell, { passive: true });
    for (const input of ["wheel", "pointerdown", "keydown"]) element.addEventListener(input, letGo, { passive: true });
    return () => {
      element.removeEventListener("scroll", tell);
      for (const input of ["wheel", "pointerdown", "keydown"]) element.removeEventListener(input, letGo);
    };
  }, [onReadingPositionChange]);
  return scroller;
}
