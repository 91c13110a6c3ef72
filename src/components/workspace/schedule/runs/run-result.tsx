import { Check, CircleAlert, LoaderCircle, Send } from "lucide-react";
import type { ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/schedule.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { runFailureText } from "#src/utils/schedule/runs/run-failure.ts";
import type { TaskRunPresentation } from "#src/utils/schedule/runs/run-presentation.ts";
import type { CronRunCard, CronRunOutput } from "#src/utils/schedule/runs/run-records.ts";
import { MarkdownContent } from "../../chat-content/markdown/markdown-content.tsx";
import { ProducedFiles } from "../../chat-content/produced-files/produced-files-list.tsx";
import { deliveryTargetNames } from "../delivery-names.ts";
import { useRunCardFiles } from "./run-card-files.ts";

type LineProps = { icon: typeof Check; isBad?: boolean; title?: string | undefined; children: ReactNode };

const Line = ({ icon: Icon, isBad = false, title, children }: LineProps) => (
  <p title={title} className={cn("flex items-start gap-1.5 text-footnote", isBad ? "text-error" : "text-tertiary")}>
    <Icon className="mt-0.5 size-3.5 shrink-0" strokeWidth={1.75} aria-hidden />
    {children}
  </p>
);

/** Where the result has gone, and where it hasn't arrived. */
export function DeliveryLines({ card, deliveryFailed }: { card: CronRunCard; deliveryFailed: boolean }) {
  const { t } = useTranslation("schedule");
  const { deliver_targets: targets, delivery } = card;
  if (!targets.length && !delivery) return <Line icon={Send}>{t("delivery.notSent")}</Line>;
  if (delivery)
    return delivery.map(({ target, status, reason }) =>
      status === "sent" ? (
        <Line key={target} icon={Check}>
          {t("delivery.sent", { target: deliveryTargetNames(target) })}
        </Line>
      ) : (
        <Line key={target} icon={CircleAlert} isBad title={reason && runFailureText(reason, false)}>
          {t("delivery.failed", { target: deliveryTargetNames(target) })}
        </Line>
      ),
    );
  return (
    <>
      <Line icon={Send}>{t("delivery.sendTo", { targets: deliveryTargetNames(...targets) })}</Line>
      {deliveryFailed && (
        <Line icon={CircleAlert} isBad>
          {t("delivery.failedGeneric")}
        </Line>
      )}
    </>
  );
}

type TaskRunResultBodyProps = {
  run: CronRunOutput;
  presentation: TaskRunPresentation;
  agentId: string;
  localClient: LocalServerClient | undefined;
  /** Something else on the page says why it failed. */
  withoutReason?: boolean;
};

/** What a run has brought: why it failed, what the agent said, its files, and where all that was told. */
export function TaskRunResultBody(props: TaskRunResultBodyProps) {
  const { run, presentation, agentId, localClient, withoutReason = false } = props;
  const { t } = useTranslation("schedule");
  const files = useRunCardFiles(localClient, agentId, run.card);
  const { status, error, errorFromAgent = false, deliveryFailed, body } = presentation;
  const isFailed = status === "failed";
  return (
    <div className="grid grid-cols-1 gap-2.5">
      {isFailed && !withoutReason && (
        <p className="text-small wrap-anywhere whitespace-pre-line text-error">
          {runFailureText(error, errorFromAgent)}
        </p>
      )}
      {body && (
        <div className={cn("text-small wrap-anywhere", isFailed && "text-secondary")}>
          <MarkdownContent content={body} typography="chat" untrustedExternalContent />
        </div>
      )}
      {status === "executed" && <p className="text-footnote text-tertiary">{t("history.unclear")}</p>}
      {!body && !isFailed && <p className="text-footnote text-tertiary">{t("taskDetail.emptyResult")}</p>}
      {files.kind === "loading" && (
        <LoaderCircle
          className="motion-turn size-4 text-tertiary"
          role="status"
          aria-label={t("taskDetail.filesLoading")}
        />
      )}
      {files.kind === "failed" && <p className="text-footnote text-error">{t("taskDetail.filesLoadFailed")}</p>}
      {files.kind === "ready" && files.files.length > 0 && <ProducedFiles files={files.files} />}
      {!isFailed && run.card && <DeliveryLines card={run.card} deliveryFailed={deliveryFailed} />}
      {!isFailed && !run.card && deliveryFailed && (
        <p className="text-footnote text-error">{t("delivery.failedGeneric")}</p>
      )}
    </div>
  );
}
