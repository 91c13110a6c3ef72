import { LoaderCircle } from "lucide-react";
import { useTranslation } from "#src/i18n/content.ts";
import { momentText } from "#src/utils/moment-text.ts";
import { sourceFailureText, type SourceRowStatus } from "./source-status.ts";

const WAITING = {
  waiting: "contextImport.footprints.status.waiting",
  stopping: "contextImport.progress.cancelling",
} as const;

/** What the backup of an agent does, in one line. */
export function SourceStatusLine({ status, onRetry }: { status: SourceRowStatus; onRetry: () => void }) {
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  switch (status.kind) {
    case "off":
    case "idle":
      return null;
    case "waiting":
    case "stopping":
      return <span role="status">{t(WAITING[status.kind])}</span>;
    case "scanning":
    case "syncing":
      return (
        <span aria-live="polite" className="inline-flex items-center gap-1.5 tabular-nums">
          <LoaderCircle size={14} strokeWidth={1.75} className="shrink-0 motion-turn" aria-hidden />
          {status.kind === "scanning"
            ? t("contextImport.footprints.status.scanning", { count: status.found })
            : t("contextImport.footprints.status.syncing", { done: status.done, count: status.total })}
        </span>
      );
    case "failed": {
      const text = sourceFailureText(status.failure);
      return (
        <span aria-live="polite" className="text-error">
          {t(text.key, text.with)}{" "}
          <button type="button" className="cursor-pointer font-medium text-accent" onClick={onRetry}>
            {common("retry")}
          </button>
        </span>
      );
    }
    case "upToDate":
      return (
        <span>
          {t("contextImport.footprints.status.upToDate")}
          {status.at !== null &&
            ` · ${t("contextImport.footprints.status.lastSynced", { time: momentText(status.at) })}`}
        </span>
      );
  }
}
