import { type ReactNode, useEffect, useRef } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { UnsupportedPreview } from "../unsupported-preview.tsx";
import type { KindInputs } from "./kind-inputs.ts";
import { useFileText } from "./use-file-text.ts";
import { useReadingPosition } from "./use-reading-position.ts";

type FileTextViewProps = KindInputs & {
  pieceBytes: number;
  /** What is drawn fills the room, and scrolls by itself. */
  isFramed?: boolean;
  children: (text: string, isWhole: boolean) => ReactNode;
};

/** Scrolls through the text of a file, which is read on as the reader comes near its end. */
export function FileTextView({ pieceBytes, isFramed = false, children, ...file }: FileTextViewProps) {
  const { t } = useTranslation();
  const { text, next, isWhole, isCut, failure, readOn } = useFileText(file, pieceBytes);
  if (!text && failure)
    return (
      <DataUnavailableState
        className="h-full"
        availability="failed"
        message={failure === "missing" ? t("preview.missing") : undefined}
        onAction={readOn}
      />
    );
  if (text.includes("\0")) return <UnsupportedPreview {...file} />;
  const further = text && !isWhole && <FurtherText key={next} hasFailed={failure !== undefined} readOn={readOn} />;
  return (
    <Scroller file={file} isFramed={isFramed && text !== ""} further={further}>
      {!text && !isWhole && <SkeletonText lines={8} className="max-w-160" />}
      {!text && isWhole && <p className="text-secondary">{t("preview.empty")}</p>}
      {text && children(text, isWhole)}
      {isCut && (
        <p role="status" className="mt-4 text-footnote text-secondary">
          {t("preview.partialContent", { size: formatBytes(next) })}
        </p>
      )}
    </Scroller>
  );
}

type ScrollerProps = { file: KindInputs; isFramed: boolean; further: ReactNode; children: ReactNode };

function Scroller({ file, isFramed, further, children }: ScrollerProps) {
  const content = useRef<HTMLDivElement>(null);
  const scroller = useReadingPosition(file, content);
  return (
    <div
      ref={scroller}
      // Without a place in the tab order, the keyboard couldn't scroll here.
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex
      tabIndex={0}
      className={cn("h-full overflow-auto -outline-offset-3", !isFramed && "px-6 py-5")}
    >
      <div ref={content} className={isFramed ? "h-full" : undefined}>
        {children}
      </div>
      {further}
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
