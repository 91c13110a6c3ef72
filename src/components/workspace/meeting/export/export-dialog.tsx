import { Copy, Download, Share2 } from "lucide-react";
import { type ReactNode, useEffect, useMemo, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { SegmentedControl } from "#src/components/ui/segmented-control.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/meeting.ts";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import { copyTextToClipboard } from "#src/utils/clipboard.ts";
import {
  EXPORT_FORMATS,
  type MeetingExportFormat,
  type MeetingExportModel,
  metadataLine,
} from "#src/utils/meetings/export/model.ts";
import { buildMeetingExportPlainText } from "#src/utils/meetings/export/texts.ts";
import { buildMeetingReportSections } from "#src/utils/meetings/transcript/read-report.ts";
import { hasMeetingTranscriptSource } from "#src/utils/meetings/transcript/read-transcript.ts";
import { canShare, type ExportFile, saveMeetingFile, shareMeetingFile } from "./deliver.ts";
import { MeetingExportError } from "./export-error.ts";
import { type ExportContent, exportModel, transcriptText } from "./export-model.ts";
import { renderMeetingExport } from "./render.ts";

/** More than that nobody reads here, and the file has all of it. */
const SHOWN_ITEMS = 200;

type Rendered = { key: string; file?: ExportFile; error?: MeetingExportError };

/** The file of a format, made as soon as it is chosen. */
function useRendered(meeting: Meeting, model: MeetingExportModel, content: ExportContent, format: MeetingExportFormat) {
  const [attempt, setAttempt] = useState(0);
  const [rendered, setRendered] = useState<Rendered>();
  const key = `${content} ${format} ${attempt}`;
  useEffect(() => {
    const life = new AbortController();
    const make = () =>
      content === "transcript" && format === "txt"
        ? Promise.resolve(new TextEncoder().encode(`\uFEFF${transcriptText(meeting)}`))
        : renderMeetingExport(model, format, life.signal);
    const tell = (result: Omit<Rendered, "key">) => !life.signal.aborted && setRendered({ key, ...result });
    make().then(
      (bytes) => tell({ file: { format, basename: model.filenameBase, bytes } }),
      (error: unknown) => {
        if (!life.signal.aborted) console.warn("[meeting] an export couldn't be made:", error);
        tell({ error: error instanceof MeetingExportError ? error : new MeetingExportError("render_failed") });
      },
    );
    return () => life.abort();
  }, [key, content, format, meeting, model]);
  return { ...(rendered?.key === key ? rendered : undefined), retry: () => setAttempt(attempt + 1) };
}

type Feedback = { text: string; isFailure: boolean };

/** The report or the transcript of a meeting as a file. */
export function MeetingExportDialog({ meeting, onClose }: { meeting: Meeting; onClose: () => void }) {
  const { t } = useTranslation("meeting");
  // What comes from the device meanwhile doesn't change what is being saved.
  const [shown] = useState(meeting);
  const hasReport = useMemo(() => buildMeetingReportSections(shown).length > 0, [shown]);
  const hasTranscript = useMemo(() => hasMeetingTranscriptSource(shown), [shown]);
  const [content, setContent] = useState<ExportContent>(hasReport ? "report" : "transcript");
  const [format, setFormat] = useState<MeetingExportFormat>("pdf");
  const [busy, setBusy] = useState<string>();
  const [feedback, setFeedback] = useState<Feedback>();
  const model = useMemo(() => exportModel(shown, content), [shown, content]);
  const { file, error, retry } = useRendered(shown, model, content, format);

  const run = async (action: string, work: () => Promise<string>) => {
    if (busy) return;
    setBusy(action);
    setFeedback(undefined);
    const outcome = await work();
    setBusy(undefined);
    if (outcome === "canceled") return;
    const isFailure = outcome === "failed";
    const texts: Record<string, string> = {
      saved: t("export.saved"),
      downloaded: t("export.downloaded"),
      shared: t("export.shared"),
      copied: t("export.copied"),
    };
    setFeedback({ text: texts[outcome] ?? t("export.failed"), isFailure });
  };
  const choose = (next: () => void) => {
    setFeedback(undefined);
    next();
  };
  return (
    <Modal
      open
      onClose={onClose}
      title={t("export.title")}
      width="max-w-180"
      footer={
        <div className="flex w-full items-center gap-2">
          <p
            role="status"
            className={`min-w-0 flex-1 truncate text-footnote ${feedback?.isFailure ? "text-error" : "text-secondary"}`}
          >
            {feedback?.text}
          </p>
          <Button
            variant="outline"
            size="dialog"
            busy={busy === "copy"}
            onClick={() =>
              void run("copy", async () => {
                const text = content === "transcript" ? transcriptText(shown) : buildMeetingExportPlainText(model);
                return (await copyTextToClipboard(text)) ? "copied" : "failed";
              })
            }
          >
            <Copy />
            {t("export.copy")}
          </Button>
          {file && canShare(file) && (
            <Button
              variant="outline"
              size="dialog"
              busy={busy === "share"}
              onClick={() => void run("share", () => shareMeetingFile(file))}
            >
              <Share2 />
              {t("export.share")}
            </Button>
          )}
          <Button
            size="dialog"
            busy={busy === "save"}
            disabled={!file}
            onClick={() => file && void run("save", () => saveMeetingFile(file))}
          >
            <Download />
            {t("export.save")}
          </Button>
        </div>
      }
    >
      <div className="mt-2 mb-4 flex flex-wrap items-center justify-between gap-3">
        {hasReport && hasTranscript && (
          <SegmentedControl
            ariaLabel={t("export.content")}
            value={content}
            onChange={(next) => choose(() => setContent(next))}
            options={[
              { value: "report", label: t("tabReport") },
              { value: "transcript", label: t("tabTranscript") },
            ]}
          />
        )}
        <SegmentedControl
          ariaLabel={t("export.format")}
          value={format}
          onChange={(next) => choose(() => setFormat(next))}
          options={EXPORT_FORMATS.map((value) => ({ value, label: t(`export.formats.${value}`) }))}
        />
      </div>
      <div className="h-[min(56vh,520px)] overflow-auto rounded-card border border-line bg-white text-[#302E2D]">
        {error ? (
          <ExportFailure
            error={error}
            content={content}
            format={format}
            onRetry={retry}
            onOther={() => choose(() => setFormat(content === "report" ? "pdf" : "md"))}
          />
        ) : file ? (
          <MeetingExportDocument model={model} format={format} />
        ) : (
          <ExportSkeleton label={t("export.generating")} />
        )}
      </div>
    </Modal>
  );
}

type ExportFailureProps = {
  error: MeetingExportError;
  content: ExportContent;
  format: MeetingExportFormat;
  onRetry: () => void;
  onOther: () => void;
};

function ExportFailure({ error, content, format, onRetry, onOther }: ExportFailureProps) {
  const { t } = useTranslation("meeting");
  const isTooLarge = error.code === "budget_exceeded" && format === "png";
  return (
    <div role="status" className="flex h-full flex-col items-center justify-center gap-2 px-8 text-center">
      <p className="text-small font-semibold">{t(isTooLarge ? "export.pngTooLarge" : "export.renderFailed")}</p>
      <p className="max-w-80 text-footnote text-[#696766]">
        {t(isTooLarge ? "export.pngTooLargeHint" : "export.renderFailedHint")}
      </p>
      <Button variant="outline" size="sm" className="mt-2" onClick={isTooLarge ? onOther : onRetry}>
        {isTooLarge ? t(content === "report" ? "export.usePdf" : "export.useMarkdown") : t("tryAgain")}
      </Button>
    </div>
  );
}

/** The sheet as it will be, always dark on white. */
function MeetingExportDocument({
  model,
  format,
}: {
  model: MeetingExportModel;
  format: MeetingExportFormat;
}): ReactNode {
  const { title, overview, sections, footer } = model;
  const metadata = metadataLine(model);
  const text = "whitespace-pre-wrap [overflow-wrap:anywhere]";
  return (
    <article data-meeting-export-document={format} className="px-10 py-9 text-small">
      <header>
        <h2 className={`text-page font-semibold ${text}`}>{title}</h2>
        {metadata && <p className="mt-1 text-footnote text-[#696766]">{metadata}</p>}
      </header>
      <section className="mt-6">
        <h3 className="font-semibold">{overview.title}</h3>
        {overview.headline && <p className={`mt-2 text-title font-semibold ${text}`}>{overview.headline}</p>}
        {overview.body && <p className={`mt-1.5 text-[#4A4847] ${text}`}>{overview.body}</p>}
      </section>
      {sections.map(({ id, title: heading, ordered, items }) => {
        const List = ordered ? "ol" : "ul";
        return (
          <section key={id} data-section={id} className="mt-6">
            {heading && <h3 className="font-semibold">{heading}</h3>}
            <List className={`mt-2 space-y-2 pl-5 ${ordered ? "list-decimal" : "list-disc"}`}>
              {items.slice(0, SHOWN_ITEMS).map((item, at) => (
                <li key={at}>
                  <p className={`font-medium ${text}`}>{item.title}</p>
                  {item.details.map((detail, place) => (
                    <p key={place} className={`text-[#4A4847] ${text}`}>
                      {detail}
                    </p>
                  ))}
                  {item.meta && <p className="text-footnote text-[#696766]">{item.meta}</p>}
                </li>
              ))}
            </List>
            {items.length > SHOWN_ITEMS && <p className="mt-3 text-[#696766]">…</p>}
          </section>
        );
      })}
      <footer className="mt-8 text-center text-caption text-[#696766]">{footer}</footer>
    </article>
  );
}

const ExportSkeleton = ({ label }: { label: string }) => (
  <div role="status" className="px-10 py-9">
    <span className="sr-only">{label}</span>
    <Skeleton className="h-7 w-3/5" />
    <Skeleton className="mt-3 h-3.5 w-2/5" />
    {[3, 2, 3, 2].map((lines, block) => (
      <div key={block} className="mt-7">
        <Skeleton className="h-4 w-1/4" />
        {Array.from({ length: lines }, (_, line) => (
          <Skeleton key={line} className={`mt-2.5 h-3.5 ${line === lines - 1 ? "w-3/5" : "w-full"}`} />
        ))}
      </div>
    ))}
  </div>
);
