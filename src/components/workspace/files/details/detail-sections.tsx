import { CircleAlert } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { type Pipeline, pipelineFailReason, type PipelineStage, pipelineStatusText } from "./pipeline-status.ts";

export const Row = ({ label, value }: { label: string; value: ReactNode }) => (
  <div className="flex items-baseline gap-4 py-1.5 text-small">
    <dt className="shrink-0 text-tertiary">{label}</dt>
    <dd className="min-w-0 flex-1 text-right wrap-anywhere" title={typeof value === "string" ? value : undefined}>
      {value}
    </dd>
  </div>
);

const TONES: Record<string, string> = { done: "bg-done", failed: "bg-danger" };

/** How far the device is with what it makes of the file. */
export function PipelineSection({ stages, pipeline }: { stages: readonly PipelineStage[]; pipeline: Pipeline }) {
  const { t } = useTranslation("content");
  const valueOf = (stage: PipelineStage): ReactNode => {
    const status = pipeline[stage];
    if (typeof status !== "string") return <Skeleton className="ml-auto h-3.5 w-16" />;
    return (
      <>
        {status !== "na" && (
          <span
            aria-hidden
            className={cn("mr-2 inline-block size-1.5 rounded-[1.5px] align-middle", TONES[status] ?? "bg-lamp")}
          />
        )}
        {pipelineStatusText(status, pipelineFailReason(pipeline, stage))}
      </>
    );
  };
  return (
    <section>
      <h3 className="mb-1 text-footnote font-medium text-secondary">{t("fileDetail.pipeline.section")}</h3>
      <dl>
        {stages.map((stage) => (
          <Row key={stage} label={t(`fileDetail.pipeline.${stage}`)} value={valueOf(stage)} />
        ))}
      </dl>
    </section>
  );
}

export function DetailLoadError({ className, onRetry }: { className?: string; onRetry: () => void }) {
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  return (
    <div role="alert" className={cn("flex items-center gap-2 text-small text-secondary", className)}>
      <CircleAlert size={16} strokeWidth={1.75} className="shrink-0 text-error" aria-hidden />
      <span className="min-w-0 flex-1">{t("fileDetail.loadFailed")}</span>
      <Button variant="outline" size="sm" onClick={onRetry}>
        {common("retry")}
      </Button>
    </div>
  );
}

type RetryProps = { client: LocalServerClient; path: string; onAccepted: () => void };

/** Lets the device work on a document once more that it couldn't read. Each file has a button of its own. */
export function DocumentRetryButton({ client, path, onAccepted }: RetryProps) {
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  const [state, setState] = useState<"idle" | "busy" | "failed">("idle");
  const current = useRef<symbol>(undefined);
  useEffect(
    () => () => {
      current.current = undefined;
    },
    [],
  );
  const ask = async () => {
    const own = Symbol(path);
    current.current = own;
    setState("busy");
    const isAccepted = await client.retryDocument(path).then(
      () => true,
      () => false,
    );
    if (current.current !== own) return;
    setState(isAccepted ? "idle" : "failed");
    if (isAccepted) onAccepted();
  };
  return (
    <div className="flex items-center justify-end gap-3">
      {state === "failed" && (
        <span role="alert" className="text-footnote text-error">
          {t("fileDetail.pipeline.statusFailed")}
        </span>
      )}
      <Button variant="outline" size="sm" disabled={state === "busy"} onClick={() => void ask()}>
        {common(state === "busy" ? "loading" : "retry")}
      </Button>
    </div>
  );
}
