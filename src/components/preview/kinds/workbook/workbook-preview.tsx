import { useCallback, useEffect, useEffectEvent, useState } from "react";
import { chooseByKey } from "#src/components/ui/tabs.tsx";
import { uiLocale, useTranslation } from "#src/i18n/index.ts";
import type { KindInputs } from "../kind-inputs.ts";
import { askWorker } from "../package/ask-worker.ts";
import { useWholeFile, WholeFileState } from "../whole-file/whole-file.tsx";
import { MAX_COLS, MAX_ROWS, type Workbook, type WorkbookQuestion } from "./limits.ts";
import { SheetGrid } from "./sheet-grid.tsx";

const LARGEST_WORKBOOK = 64 * 1024 * 1024;
const startWorker = () => new Worker(new URL("workbook.worker.ts", import.meta.url), { type: "module" });

/** The sheets of a workbook, one at a time. */
export function WorkbookPreview(file: KindInputs) {
  const { t } = useTranslation();
  const open = useCallback((bytes: Uint8Array<ArrayBuffer>, signal: AbortSignal) => {
    const question: WorkbookQuestion = { bytes, locale: uiLocale() };
    return askWorker<Workbook>(startWorker, question, signal);
  }, []);
  const { content, failure, progress, tryAgain } = useWholeFile(file, LARGEST_WORKBOOK, open);
  const [shown, setShown] = useState(
    file.startPage === undefined ? (file.initialReadingPosition ?? 0) : file.startPage - 1,
  );
  const tell = useEffectEvent((at: number) => file.onReadingPositionChange?.(at));
  useEffect(() => tell(shown), [shown]);
  if (!content) return <WholeFileState file={file} failure={failure} progress={progress} onRetry={tryAgain} />;
  const { sheets } = content;
  const active = sheets[shown] ? shown : 0;
  const sheet = sheets[active];
  return (
    <div className="flex h-full flex-col">
      <div className="min-h-0 flex-1">{sheet && <SheetGrid key={active} name={sheet.name} rows={sheet.rows} />}</div>
      {sheet?.truncated && (
        <p role="status" className="shrink-0 border-t border-line px-4 py-1.5 text-caption text-secondary">
          {t("preview.workbook.truncated", { rows: MAX_ROWS.toLocaleString(uiLocale()), columns: MAX_COLS })}
        </p>
      )}
      <div
        role="tablist"
        aria-label={t("preview.workbook.sheets")}
        tabIndex={-1}
        className="flex shrink-0 gap-0.5 overflow-x-auto border-t border-line px-2 py-1"
        onKeyDown={(event) => chooseByKey(event, active, setShown)}
      >
        {sheets.map(({ name }, at) => (
          <button
            key={at}
            type="button"
            role="tab"
            data-choice=""
            tabIndex={at === active ? 0 : -1}
            aria-selected={at === active}
            className="h-8 max-w-50 shrink-0 cursor-pointer truncate rounded-control px-3 text-footnote text-secondary hover:bg-fill aria-selected:bg-fill-active aria-selected:font-medium aria-selected:text-primary"
            onClick={() => setShown(at)}
          >
            {name}
          </button>
        ))}
      </div>
    </div>
  );
}
