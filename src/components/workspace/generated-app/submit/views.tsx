import { Check, CircleAlert, CircleCheck, LoaderCircle } from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/apps.ts";
import type {
  AppStoreFinding,
  AppStoreSubmissionItem,
  AppStoreSubmitError,
  AppStoreSubmitJob,
} from "#src/services/local-server/domains/store-submission-records.ts";
import {
  APP_STORE_SUBMIT_STEPS,
  appStoreSubmitFailure,
  appStoreSubmitProgress,
  appStoreSubmitUsageText,
  missingFieldsText,
  secretKindText,
  userActionText,
} from "./form.ts";

/** One place where something looks like a secret. What it is stays unsaid. */
export function SecretRow({ finding }: { finding: AppStoreFinding }) {
  const { t } = useTranslation(["common", "apps"]);
  if (!finding.path) return <li>{t("apps:storeSubmit.secrets.more")}</li>;
  return (
    <li className="flex flex-wrap gap-x-2">
      <span className="font-mono text-[0.75rem] wrap-anywhere text-primary">{finding.path}</span>
      {finding.line !== undefined && <span>{t("apps:storeSubmit.secrets.line", { line: finding.line })}</span>}
      <span>{secretKindText(finding.kind ?? "")}</span>
    </li>
  );
}

export function AppStoreSubmitProgressView({ job }: { job: AppStoreSubmitJob | undefined }) {
  const { t } = useTranslation(["common", "apps"]);
  const { step, percent } = job ? appStoreSubmitProgress(job) : { step: "pack" as const, percent: undefined };
  const active =
    step === "done" ? APP_STORE_SUBMIT_STEPS.length : APP_STORE_SUBMIT_STEPS.findIndex((one) => one === step);
  return (
    <div role="status">
      <ol className="grid gap-3">
        {APP_STORE_SUBMIT_STEPS.map((name, at) => (
          <li key={name} className={cn("flex items-center gap-3", at <= active ? "text-primary" : "text-tertiary")}>
            <span className="grid size-6 place-items-center rounded-full bg-fill text-caption tabular-nums">
              {at < active ? (
                <Check aria-hidden className="size-3.5 text-success" strokeWidth={2} />
              ) : at === active ? (
                <LoaderCircle aria-hidden className="size-3.5 motion-turn" />
              ) : (
                at + 1
              )}
            </span>
            <span className="tabular-nums">
              {name === "upload" && at === active && percent !== undefined
                ? t("apps:storeSubmit.progress.uploadPercent", { percent })
                : t(`apps:storeSubmit.progress.${name}`)}
            </span>
          </li>
        ))}
      </ol>
      <p className="mt-4 text-footnote">{t("apps:storeSubmit.progress.background")}</p>
    </div>
  );
}

export function AppStoreSubmitDoneView({ version }: { version: string | undefined }) {
  const { t } = useTranslation(["common", "apps"]);
  return (
    <div role="status" className="flex gap-3">
      <CircleCheck aria-hidden className="mt-0.5 size-5 shrink-0 text-success" strokeWidth={1.75} />
      <div>
        <p className="font-medium text-primary">{t("apps:storeSubmit.done.title")}</p>
        {version && <p className="tabular-nums">{t("apps:storeSubmit.done.version", { version })}</p>}
        <p>{t("apps:storeSubmit.done.body")}</p>
      </div>
    </div>
  );
}

export function AppStoreSubmitFailedView({ error }: { error: AppStoreSubmitError | undefined }) {
  const { t } = useTranslation(["common", "apps"]);
  const usage = appStoreSubmitUsageText(error);
  const missing = error?.details?.missing;
  const small = [error?.cloud_code, error?.cloud_reason].filter(Boolean).join(" · ");
  return (
    <div role="alert" className="flex gap-3">
      <CircleAlert aria-hidden className="mt-0.5 size-5 shrink-0 text-error" strokeWidth={1.75} />
      <div className="grid min-w-0 gap-1">
        <p className="font-medium text-primary">{t("apps:storeSubmit.failed.title")}</p>
        <p>{t(`apps:storeSubmit.failure.kind.${appStoreSubmitFailure(error)}`)}</p>
        {missing && <p>{t("apps:storeSubmit.failure.missing", { fields: missingFieldsText(missing) })}</p>}
        {usage && <p className="tabular-nums">{usage}</p>}
        {error?.withdrawn && <p>{t("apps:storeSubmit.failure.withdrawn")}</p>}
        {small && <p className="text-caption wrap-anywhere text-tertiary">{small}</p>}
      </div>
    </div>
  );
}

/** What the people of the store have said about an app. */
export function AppStoreStatusView({ item }: { item: AppStoreSubmissionItem }) {
  const { t } = useTranslation(["common", "apps"]);
  const { reason, status } = item;
  const text = typeof reason?.["text"] === "string" ? reason["text"].trim() : "";
  const advice = userActionText(reason?.suggested_action);
  const title =
    status === "rejected"
      ? t("apps:storeSubmit.status.rejected")
      : status === "taken_down_by_system"
        ? t("apps:storeSubmit.status.takenDown")
        : t("apps:storeSubmit.status.reviewing");
  return (
    <div className="grid gap-2">
      <p className="font-medium text-primary">{title}</p>
      {text && <p className="rounded-control bg-fill px-3.5 py-2.5 wrap-anywhere text-primary">{text}</p>}
      {status === "reviewing" && <p>{t("apps:storeSubmit.done.body")}</p>}
      {advice && <p>{advice}</p>}
    </div>
  );
}
