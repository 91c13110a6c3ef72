import type { NasFileItem } from "#shared/device-files.ts";
import { useTranslation } from "#src/i18n/content.ts";
import { useFileClipboardStore } from "#src/stores/device-files/clipboard.ts";

const NONE: readonly NasFileItem[] = [];

/** What was cut, and waits to be pasted. */
export const useCutFiles = (): readonly NasFileItem[] =>
  useFileClipboardStore(({ clipboard }) => (clipboard?.mode === "move" ? clipboard.items : NONE));

export const letGoOfCutFiles = (): void => useFileClipboardStore.getState().setClipboard(null);

/** Names it, in every folder, until it is pasted. */
export function CutFiles() {
  const { t } = useTranslation("content");
  const files = useCutFiles();
  const [first] = files;
  const name = files.length === 1 && first ? first.filename : t("fileOps.batchName", { count: files.length });
  return (
    <div role="status">
      {first && <p className="truncate px-6 pb-2 text-footnote text-secondary">{t("files.isCut", { name })}</p>}
    </div>
  );
}
