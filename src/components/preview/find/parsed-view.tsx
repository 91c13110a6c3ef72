import { memo, useCallback, useEffect, useMemo, useState } from "react";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { MarkdownContent } from "#src/components/workspace/chat-content/index.ts";
import { useTranslation } from "#src/i18n/index.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { FileText } from "lucide-react";
import { ownLife } from "#src/utils/session/index.ts";
import { ProgressiveFooter } from "../kinds/reading/progressive-footer.tsx";
import { useAllDrawn } from "../kinds/reading/use-all-drawn.ts";
import { FindHighlightStyle } from "./paint.tsx";
import { loadParsedSource, parsedPages, type ParsedResult, type ParsedSource } from "./parsed-source.ts";
import { useDomFind } from "./use-dom-find.ts";
import type { FindInput } from "./use-preview-find.ts";

type ParsedViewProps = {
  client: LocalServerClient;
  path: string;
  find: FindInput | undefined;
  /** Reads the text from its beginning, as it is now. */
  onReload: () => void;
};

type Read = { parts: readonly ParsedSource[]; outcome: Exclude<ParsedResult["status"], "ready"> | undefined };

/** Reads the text of a file as far as it was asked for. What doesn't belong to the same version isn't shown. */
function useParsedText({ client, path }: Pick<ParsedViewProps, "client" | "path">) {
  const [{ parts, outcome }, setRead] = useState<Read>({ parts: [], outcome: undefined });
  const [hasFailed, setFailed] = useState(false);
  const [asked, ask] = useState<{ from?: ParsedSource["next"] } | undefined>({});
  useEffect(() => {
    if (!asked) return undefined;
    const { isOver, end } = ownLife();
    const read = async () => {
      try {
        const result = await loadParsedSource(client, path, isOver, undefined, asked.from);
        if (!result) return;
        if (result.status === "ready") setRead(({ parts }) => ({ parts: [...parts, result], outcome: undefined }));
        else setRead({ parts: [], outcome: result.status });
      } catch (error) {
        if (isOver()) return;
        console.warn("[preview] the text of a document can't be read", error);
        setFailed(true);
      }
      ask(undefined);
    };
    void read();
    return end;
  }, [client, path, asked]);
  const next = parts.at(-1)?.next;
  const readOn = useCallback(() => {
    setFailed(false);
    ask((under) => under ?? (next ? { from: next } : {}));
  }, [next]);
  return { parts, outcome, hasFailed, pending: asked !== undefined, next, readOn };
}

const ParsedText = memo(({ text }: { text: string }) => (
  <MarkdownContent content={text} typography="chat" untrustedExternalContent />
));

/** The text that the device has made of a document, page by page. */
export function ParsedView({ client, path, find, onReload }: ParsedViewProps) {
  const { t } = useTranslation();
  const { parts, outcome, hasFailed, pending, next, readOn } = useParsedText({ client, path });
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const [root, setRoot] = useState<HTMLElement | null>(null);
  const [first] = parts;
  const isDrawn = useAllDrawn(root, find !== undefined);
  const isPart = !isDrawn || parts.some(({ partial }) => partial);
  const status = first
    ? isPart
      ? "limit"
      : "ready"
    : outcome === "changed"
      ? "changed"
      : outcome || hasFailed
        ? "error"
        : "loading";
  const name = useDomFind(root, find, status);
  const pages = useMemo(() => parsedPages(parts.map(({ text }) => text).join(""), first?.pageCount), [parts, first]);

  if (outcome) return <NoText outcome={outcome} onReload={onReload} />;
  if (!first && hasFailed) return <DataUnavailableState className="h-full" availability="failed" onAction={readOn} />;
  return (
    // Without a place in the tab order, the keyboard couldn't scroll here.
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex
    <div ref={setScroller} tabIndex={0} className="h-full overflow-auto px-6 py-5 -outline-offset-3">
      <FindHighlightStyle name={name} />
      {!first && <SkeletonText lines={8} className="max-w-160" />}
      {first && (
        <div ref={setRoot} data-source-version={first.sourceVersion} className="mx-auto max-w-170">
          {parts.some(({ partial }) => partial) && (
            <p role="status" data-preview-find-ignore="" className="mb-4 text-footnote text-secondary">
              {t("preview.find.withoutPictures")}
            </p>
          )}
          {!pages.length && <p className="text-secondary">{t("preview.find.noWords")}</p>}
          {pages.map(({ page, text }, at) => (
            <section key={at} data-source-page={page} className="mb-8">
              {page !== undefined && (
                <p data-preview-find-ignore="" className="mb-2 text-caption text-tertiary">
                  {t("preview.find.pageName", { page })}
                </p>
              )}
              <ParsedText text={text} />
            </section>
          ))}
          {next && (
            <ProgressiveFooter
              scroller={scroller}
              percent={Math.floor((next.offset / next.bodyBytes) * 100)}
              pending={pending}
              failure={hasFailed ? "failed" : undefined}
              onLoadMore={readOn}
              onReadAgain={onReload}
            />
          )}
        </div>
      )}
    </div>
  );
}

function NoText({ outcome, onReload }: { outcome: NonNullable<Read["outcome"]>; onReload: () => void }) {
  const { t } = useTranslation();
  const isUnderWay = outcome === "pending" || outcome === "processing";
  const words =
    outcome === "unsupported"
      ? "noText"
      : isUnderWay
        ? "textComes"
        : outcome === "changed"
          ? "textChanged"
          : "textFailed";
  return (
    <div className="grid h-full place-items-center content-center gap-4">
      <EmptyState icon={FileText} title={t(`preview.find.${words}`)} />
      {outcome !== "unsupported" && (
        <Button variant="outline" size="sm" onClick={onReload}>
          {t("preview.find.reloadParsed")}
        </Button>
      )}
    </div>
  );
}
