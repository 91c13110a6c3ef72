import { useCallback, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { DrawnPage } from "../../drawn-page.tsx";
import { parsePage } from "../../parse-page.ts";
import type { KindInputs } from "../kind-inputs.ts";
import { FileTooLargeError } from "../whole-file/file-errors.ts";
import { useWholeFile, WholeFileState } from "../whole-file/whole-file.tsx";
import { bringsScripts } from "./page-files.ts";
import { filesOfPage, pageWithFiles } from "./page-with-files.ts";

const LARGEST_PAGE = 16 * 1024 * 1024;

function textOf(bytes: Uint8Array): string {
  const named = /<meta[^>]+charset=["']?([\w-]+)/i.exec(new TextDecoder("latin1").decode(bytes.subarray(0, 2048)))?.[1];
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    try {
      return new TextDecoder(named ?? "windows-1252").decode(bytes);
    } catch {
      return new TextDecoder().decode(bytes);
    }
  }
}

/**
 * A page as its author meant it, in a frame that reaches nothing. A page with scripts could send away what it gets, so it
 * runs them without any file of the device; one without scripts gets its pictures and styles.
 */
export function PagePreview(file: KindInputs) {
  const { client, path, filename, isStill: mustBeStill = false } = file;
  const { t } = useTranslation();
  /** The reader would rather see the pictures. */
  const [isStill, setStill] = useState(mustBeStill);
  const open = useCallback(
    async (bytes: Uint8Array, signal: AbortSignal) => {
      if (bytes.subarray(0, 4096).includes(0)) throw new Error("not a page");
      const html = textOf(bytes);
      const page = parsePage(html);
      if (!page) throw new FileTooLargeError("a page that takes too long to read");
      const runs = bringsScripts(page);
      const hasFiles = filesOfPage(page, path).length > 0;
      const isSealed = isStill || !runs;
      return {
        page: isSealed && hasFiles ? await pageWithFiles(client, path, page, signal) : html,
        runs: !isSealed,
        hasChoice: runs && hasFiles && !mustBeStill,
      };
    },
    [client, path, isStill, mustBeStill],
  );
  const { content, failure, progress, tryAgain } = useWholeFile(file, LARGEST_PAGE, open);
  if (!content) return <WholeFileState file={file} failure={failure} progress={progress} onRetry={tryAgain} />;
  return (
    <div className="flex h-full flex-col">
      {content.hasChoice && (
        <div className="flex shrink-0 flex-wrap items-center gap-x-3 border-b border-line px-4 py-1 text-footnote text-secondary">
          <p role="status">{t(isStill ? "preview.page.still" : "preview.page.runs")}</p>
          <Button variant="ghost" size="sm" onClick={() => setStill(!isStill)}>
            {t(isStill ? "preview.page.run" : "preview.page.showFiles")}
          </Button>
        </div>
      )}
      <DrawnPage
        title={filename}
        html={content.page}
        runs={content.runs}
        className="min-h-0 w-full flex-1 border-0 bg-white"
      />
    </div>
  );
}
