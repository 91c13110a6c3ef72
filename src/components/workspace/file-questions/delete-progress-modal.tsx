import { CircleAlert } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { NonmodalFloater } from "#src/components/ui/nonmodal-floater.tsx";
import { Progress } from "#src/components/ui/progress.tsx";
import { uiLocale, useTranslation } from "#src/i18n/content.ts";
import { type DeleteLayer, useDeleteProgressStore } from "#src/stores/device-files/delete-progress.ts";
import { rootLabels } from "#src/utils/device-files/root-labels.ts";
import { formatNasFileDisplayPath } from "#src/utils/device-files/space-paths.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";

/** How far deletions are that take a while. Each has its own button to stop it, and the work beside them goes on. */
export function DeleteProgressModal() {
  const { t } = useTranslation("content");
  const layers = useDeleteProgressStore((state) => state.layers).filter(({ isShown }) => isShown);
  return (
    <NonmodalFloater
      open={layers.length > 0}
      // Above the bar of what is selected.
      offsetY={84}
      role="region"
      ariaLabel={t("deleteProgress.title")}
      contentClassName="flex w-90 flex-col divide-y divide-line rounded-card bg-elevated shadow-float"
    >
      {layers.map((layer) => (
        <Layer key={layer.id} layer={layer} />
      ))}
    </NonmodalFloater>
  );
}

function Layer({ layer }: { layer: DeleteLayer }) {
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  const { id, state, scanned, deletedFiles, deletedBytes, currentPath, message, code, cancel } = layer;
  const close = () => useDeleteProgressStore.getState().close(id);
  const number = (count: number) => count.toLocaleString(uiLocale());
  if (state === "failed")
    return (
      <div role="alert" className="flex items-start gap-3 p-4 text-small">
        <CircleAlert size={16} strokeWidth={1.75} className="mt-0.5 shrink-0 text-error" aria-hidden />
        <div className="min-w-0 flex-1">
          <p className="wrap-anywhere">{message}</p>
          {code !== undefined && <p className="text-footnote text-tertiary">{t("deleteProgress.code", { code })}</p>}
        </div>
        <Button variant="outline" size="sm" onClick={close}>
          {common("close")}
        </Button>
      </div>
    );
  const total = scanned?.files ?? 0;
  /** It hasn't even said how much there is. */
  const isWaiting = state === "running" && !scanned && deletedFiles === 0;
  const place = formatNasFileDisplayPath(currentPath, undefined, rootLabels()).replace(/^\/(?=.)/, "");
  return (
    <div className="flex flex-col gap-2 p-4 text-small">
      <div className="flex items-center gap-3">
        <p role="status" className="min-w-0 flex-1 font-medium tabular-nums">
          {state === "done"
            ? t("deleteProgress.deletedCount", { count: deletedFiles })
            : isWaiting
              ? t("deleteProgress.waits")
              : t("deleteProgress.running", { deleted: number(deletedFiles), total: number(total) })}
        </p>
        {state === "running" && (
          <Button variant="outline" size="sm" onClick={cancel}>
            {t("deleteProgress.stop")}
          </Button>
        )}
      </div>
      <Progress
        value={state === "done" ? 1 : total > 0 ? deletedFiles / total : 0}
        ariaLabel={t("deleteProgress.title")}
        className="w-full"
      />
      {state === "running" && !isWaiting && (
        <p className="flex gap-2 text-footnote text-tertiary">
          {/* The end of a path tells more than its beginning. */}
          <span dir="rtl" className="min-w-0 flex-1 truncate text-left" title={place}>
            <bdi>{place}</bdi>
          </span>
          <span className="shrink-0 tabular-nums">{formatBytes(deletedBytes)}</span>
        </p>
      )}
    </div>
  );
}
