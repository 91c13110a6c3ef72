import { ChevronDown, Eye, FileText, Image, type LucideIcon, ScanText } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/transfer.ts";
import {
  type PipelineFile,
  type PipelineFilesResult,
  type PipelineKey,
  PIPELINES,
  pipelineRetryMayHavePartlySubmitted,
} from "#src/services/local-server/domains/pipeline.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { again } from "#src/services/page/again.ts";
import { formatTaskDisplayPath } from "#src/utils/device-files/space-paths.ts";
import { momentText } from "#src/utils/moment-text.ts";
import { withCommas } from "#src/utils/with-commas.ts";
import { pause } from "#src/utils/pause.ts";
import { usePlaceWords } from "./place-words.ts";
import { tellTransferFailure } from "./use-task-actions.ts";

const ICONS: Record<PipelineKey, LucideIcon> = { thumbnail: Image, ocr: ScanText, vision: Eye, document: FileText };
const LOOK_MS = 10_000;
/** So long the device takes until it has put the files in their line again. */
const SETTLE_MS = 1500;

type Found = PipelineFilesResult & { key: PipelineKey };

/** What the device makes of its files by itself, and what it couldn't. An older device says nothing of it. */
export function SystemProcessing({ client }: { client: LocalServerClient }) {
  const { t } = useTranslation("transfer");
  const [found, setFound] = useState<readonly Found[]>([]);
  const [open, setOpen] = useState<PipelineKey>();
  const [attempt, setAttempt] = useState(0);
  useEffect(() => {
    let isShown = attempt >= 0;
    const look = async () => {
      const answers = await Promise.allSettled(PIPELINES.map((key) => client.listPipelineFiles(key)));
      const told = answers.flatMap((answer, at) =>
        answer.status === "fulfilled" ? [{ ...answer.value, key: PIPELINES[at]! }] : [],
      );
      // What was known stays until the device answers again.
      const knownOf = (key: PipelineKey, all: readonly Found[]) => all.find((one) => one.key === key);
      if (isShown) setFound((before) => PIPELINES.flatMap((key) => knownOf(key, told) ?? knownOf(key, before) ?? []));
    };
    void look();
    const off = again(LOOK_MS, () => void look());
    return () => {
      isShown = false;
      off();
    };
  }, [client, attempt]);
  if (!found.length) return null;
  const shown = found.find(({ key }) => key === open);
  return (
    <section aria-label={t("pipeline.title")} className="shrink-0 border-t border-line px-6 py-4">
      <h3 className="text-footnote font-medium text-secondary">{t("pipeline.title")}</h3>
      <div className="mt-2 grid grid-cols-1 gap-2 sm:grid-cols-2 lg:grid-cols-4">
        {found.map((one) => (
          <PipelineCard key={one.key} pipeline={one} isOpen={one.key === open} onOpen={setOpen} />
        ))}
      </div>
      {shown && (
        <PipelineFiles
          key={shown.key}
          pipeline={shown}
          client={client}
          onRetried={() => setAttempt((before) => before + 1)}
        />
      )}
    </section>
  );
}

type CardProps = { pipeline: Found; isOpen: boolean; onOpen: (key: PipelineKey | undefined) => void };

function PipelineCard({ pipeline: { key, enabled, counts }, isOpen, onOpen }: CardProps) {
  const { t } = useTranslation("transfer");
  const Icon = ICONS[key];
  const status = counts?.failed
    ? t("pipeline.failed", { count: counts.failed })
    : counts?.pending
      ? t("pipeline.left", { count: counts.pending })
      : t("pipeline.idle");
  const done = counts?.done ? [t("pipeline.done", { count: counts.done })] : [];
  const description = t(`pipeline.desc.${key}`);
  return (
    <button
      type="button"
      disabled={!enabled}
      aria-expanded={isOpen}
      className="flex min-w-0 cursor-pointer items-center gap-3 rounded-card border border-line px-3 py-2.5 text-left hover:bg-fill disabled:cursor-default disabled:opacity-50 disabled:hover:bg-transparent"
      onClick={() => onOpen(isOpen ? undefined : key)}
    >
      <Icon className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
      <span className="min-w-0 flex-1">
        <span className="block truncate text-small font-medium">{t(`pipeline.names.${key}`)}</span>
        <span className={cn("block truncate text-footnote text-secondary", counts?.failed && "text-error")}>
          {enabled ? withCommas([status, ...done]) : t("pipeline.off")}
        </span>
        <span title={description} className="block truncate text-caption text-tertiary">
          {description}
        </span>
      </span>
      {enabled && (
        <ChevronDown
          className={cn("size-4 shrink-0 text-rest", isOpen && "rotate-180")}
          strokeWidth={1.75}
          aria-hidden
        />
      )}
    </button>
  );
}

type FilesProps = { pipeline: Found; client: LocalServerClient; onRetried: () => void };

function PipelineFiles({ pipeline: { key, files, retry_supported }, client, onRetried }: FilesProps) {
  const { t } = useTranslation(["transfer", "common"]);
  /** The file that is tried again, or all of them. */
  const [busy, setBusy] = useState<string>();
  const retry = async (path?: string) => {
    setBusy(path ?? "all");
    try {
      await (path === undefined ? client.retryPipeline(key) : client.retryDocument(path));
    } catch (error) {
      // Some may be on their way already; the list says which.
      if (!pipelineRetryMayHavePartlySubmitted(error)) tellTransferFailure(error);
    }
    await pause(SETTLE_MS);
    setBusy(undefined);
    onRetried();
  };
  if (!files.length) return <p className="mt-3 text-footnote text-secondary">{t("pipeline.none")}</p>;
  return (
    <>
      <ul className="mt-3 max-h-48 divide-y divide-line overflow-y-auto">
        {files.map((file) => (
          <FileLine key={file.path} file={file}>
            {/* A device takes single files only for its documents. */}
            {key === "document" && file.status === "failed" && file.retryable !== false && (
              <Button
                variant="ghost"
                size="sm"
                aria-label={t("pipeline.retryNamed", { name: file.name })}
                busy={busy === file.path}
                disabled={busy !== undefined}
                onClick={() => void retry(file.path)}
              >
                {t("common:retry")}
              </Button>
            )}
          </FileLine>
        ))}
      </ul>
      {retry_supported !== false && files.some(({ status }) => status === "failed") && (
        <Button
          variant="outline"
          size="sm"
          className="mt-3"
          busy={busy === "all"}
          disabled={busy !== undefined}
          onClick={() => void retry()}
        >
          {t("pipeline.retry")}
        </Button>
      )}
    </>
  );
}

function FileLine({
  file: { name, path, status, reason, at },
  children,
}: {
  file: PipelineFile;
  children?: ReactNode;
}) {
  const { t } = useTranslation("transfer");
  const words = usePlaceWords();
  return (
    <li title={formatTaskDisplayPath(path, ...words)} className="flex items-center gap-4 py-2 text-footnote">
      <span className="min-w-0 flex-1">
        <span dir="auto" className="block truncate">
          {name}
        </span>
        {reason && (
          <span dir="auto" className="block truncate text-error">
            {reason}
          </span>
        )}
      </span>
      {at > 0 && <span className="shrink-0 text-tertiary tabular-nums">{momentText(at * 1000)}</span>}
      {status !== "unknown" && (
        <span className={cn("shrink-0 text-secondary", status === "failed" && "text-error")}>
          {t(`pipeline.status.${status}`)}
        </span>
      )}
      {children}
    </li>
  );
}
