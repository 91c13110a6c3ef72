import { laterModule } from "#src/hooks/later-module.ts";
import { useCopied } from "#src/hooks/use-copied.ts";
import { copyTextToClipboard } from "#src/utils/clipboard.ts";
import { useTranslation } from "../../i18n/index.ts";
import { Button } from "../ui/button.tsx";
import type { Crash } from "./crash-report.ts";

const VERBOSE_DETAILS = false;
/** Without it there are no details, and the way on all the same. */
const useReports = laterModule(
  () => import("./crash-report.ts"),
  () => {},
);

function CopyReport({ crash }: { crash: Crash }) {
  const { t } = useTranslation("error");
  const { isCopied, sayCopied } = useCopied();
  // Where nothing can be copied, the summary can still be selected.
  const copy = async () => {
    const { buildCrashReport } = await useReports.load();
    if (await copyTextToClipboard(buildCrashReport(crash))) sayCopied();
  };
  return (
    <Button variant="ghost" onClick={() => void copy().catch(() => {})}>
      {isCopied ? t("crash.copied") : t("crash.copy")}
    </Button>
  );
}

/** Stands in the place of what crashed. */
export function AppCrashView({ verbose = VERBOSE_DETAILS, ...crash }: Crash & { verbose?: boolean }) {
  const { t } = useTranslation("error");
  const reports = useReports();
  return (
    <main className="grid min-h-full place-items-center overflow-auto bg-canvas p-12 text-primary">
      <div className="w-full max-w-[440px]">
        <p className="mb-3 text-footnote font-medium text-tertiary">Morvane Desktop</p>
        <h1 className="text-display font-semibold">{t("crash.title")}</h1>
        <p className="mt-3 text-body text-secondary">{t("crash.description")}</p>
        <div className="mt-6 flex gap-2">
          <Button onClick={() => location.reload()}>{t("crash.reload")}</Button>
          <CopyReport crash={crash} />
        </div>
        <section className="mt-10 border-t border-line pt-4">
          <h2 className="text-footnote font-medium text-secondary">{t("crash.details")}</h2>
          <pre className="mt-2 max-h-48 overflow-auto font-mono text-caption wrap-anywhere whitespace-pre-wrap text-tertiary select-text">
            {verbose ? reports?.buildCrashReport(crash) : reports?.buildCrashSummary(crash)}
          </pre>
          {crash.eventId && (
            <p className="mt-2 text-caption text-tertiary select-text">
              {t("crash.eventId", { eventId: crash.eventId })}
            </p>
          )}
        </section>
      </div>
    </main>
  );
}
