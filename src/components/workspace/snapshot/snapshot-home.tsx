import { Camera, ChevronRight, CircleAlert, Folder, History, SlidersHorizontal, TriangleAlert } from "lucide-react";
import { useEffect, useMemo, useState } from "react";
import { SoftwareButton } from "#src/components/profile/settings/software-button.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { Explanation } from "#src/components/ui/explanation.tsx";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { useToday } from "#src/hooks/use-today.ts";
import { uiLocale, useTranslation } from "#src/i18n/snapshot.ts";
import {
  createSnapshotApi,
  type SnapshotApi,
  type SnapshotTarget,
} from "#src/services/local-server/domains/snapshots.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useSnapshotStore } from "#src/stores/snapshots/store.ts";
import { formatSnapshotBytes, formatSnapshotTime } from "./labels.ts";
import { ScheduleSettings, useScheduleText } from "./schedule-settings.tsx";
import { SnapshotTargetView } from "./target-view.tsx";
import { useSnapshotOperations } from "./use-snapshot-operations.ts";

type SnapshotHomeProps = {
  client: LocalServerClient | null;
  /** Files have come back, so lists of that folder are old. */
  onRestored: (dirs: string[]) => void;
  /** The folder that is open at first. */
  initialTargetId?: string | undefined;
};

/** The folders of the device as they were, within a page that shows files. */
export function SnapshotHomeEmbedded({ client, ...props }: SnapshotHomeProps) {
  if (!client) return <DataUnavailableState className="flex-1" availability="unavailable" />;
  // Another device begins with nothing of this one, and its questions go with it.
  return <SnapshotHome key={client.deviceSn} client={client} {...props} />;
}

async function begin(api: SnapshotApi): Promise<void> {
  const { deviceSn, reset, loadTargets, loadConfig, ensureOverview } = useSnapshotStore.getState();
  if (deviceSn !== api.deviceSn) reset(api.deviceSn);
  else {
    // The device goes on taking snapshots while nobody looks, and another window may have changed when it does.
    void loadTargets(api);
    void loadConfig(api);
  }
  await ensureOverview(api);
}

const isLoading = (status: string) => status === "idle" || status === "loading";

function SnapshotHome({ client, onRestored, initialTargetId }: SnapshotHomeProps & { client: LocalServerClient }) {
  const { t } = useTranslation("snapshot");
  const api = useMemo(() => createSnapshotApi(client), [client]);
  const { deviceSn, config, configStatus, targets, targetsStatus, usage } = useSnapshotStore();
  const [openId, setOpenId] = useState(initialTargetId);
  const [isPlanning, setPlanning] = useState(false);
  const operations = useSnapshotOperations(api, (target) => onRestored([target.path]));
  const schedule = useScheduleText();
  useToday();
  useEffect(() => void begin(api), [api]);

  const open = targets.find(({ id }) => id === openId);
  if (deviceSn !== client.deviceSn || (targets.length === 0 && isLoading(targetsStatus)))
    return (
      <div role="status" aria-label={t("loading")} className="flex flex-1 flex-col gap-5 p-6">
        <Skeleton className="h-5 w-1/3" />
        <Skeleton className="h-3.5 w-2/3" />
        <Skeleton className="h-3.5 w-1/2" />
      </div>
    );
  if (targetsStatus === "unsupported")
    return (
      <EmptyState
        className="flex-1"
        icon={History}
        title={t("unsupported")}
        action={<SoftwareButton deviceSn={client.deviceSn} />}
      />
    );
  if (targets.length === 0 && targetsStatus === "error")
    return <DataUnavailableState availability="failed" className="flex-1" onAction={() => void begin(api)} />;
  if (open)
    return (
      <div className="@container/snapshots flex min-h-0 flex-1 flex-col">
        <SnapshotTargetView
          api={api}
          client={client}
          target={open}
          operations={operations}
          onBack={() => setOpenId(undefined)}
        />
      </div>
    );
  return (
    <div className="@container/snapshots flex min-h-0 flex-1 flex-col">
      <header className="flex min-h-14 shrink-0 flex-wrap items-center gap-x-5 gap-y-2 px-6 py-2">
        <p className="min-w-40 flex-1 text-small text-secondary">{t("note")}</p>
        {config?.enabled && (
          <Button variant="ghost" size="toolbar" className="text-secondary" onClick={() => setPlanning(true)}>
            {schedule}
            <SlidersHorizontal className="size-4" aria-hidden />
          </Button>
        )}
        {configStatus === "error" && !config ? (
          <Button variant="outline" size="sm" onClick={() => void begin(api)}>
            {t("retry")}
          </Button>
        ) : (
          <label className="flex items-center gap-2.5 text-small">
            <span aria-hidden>{t("globalProtection")}</span>
            <Switch
              checked={config?.enabled ?? false}
              disabled={!config}
              ariaLabel={t("globalProtection")}
              onCheckedChange={(enabled) => void operations.protectAll(enabled)}
            />
          </label>
        )}
      </header>
      {usage && usage.warningLevel !== "none" && (
        <div
          role="status"
          className={cn(
            "mx-6 mb-2 flex items-start gap-2.5 rounded-control bg-fill px-3 py-2.5 text-footnote",
            usage.warningLevel === "critical" ? "text-error" : "text-warning",
          )}
        >
          <TriangleAlert className="mt-0.5 size-4 shrink-0" strokeWidth={1.75} aria-hidden />
          <span>
            <strong className="font-medium">
              {t(usage.warningLevel === "critical" ? "storage.bannerTitleCritical" : "storage.bannerTitleWarning")}
            </strong>{" "}
            {t("storage.bannerBody", { remaining: formatSnapshotBytes(usage.freeBytes) })}
          </span>
        </div>
      )}
      {targets.length === 0 ? (
        <EmptyState className="flex-1" icon={History} title={t("noTargets")} />
      ) : (
        <ul className="min-h-0 flex-1 scroll-body pb-6">
          {targets.map((target) => (
            <Target
              key={target.id}
              target={target}
              isProtected={config?.enabled ?? true}
              canCapture={operations.canCapture(target)}
              failure={operations.historyByTarget[target.id]?.latestFailure?.reason}
              busy={operations.busy}
              onOpen={() => setOpenId(target.id)}
              onCapture={() => void operations.capture(target)}
              onProtect={(enabled) => void operations.protect(target, enabled)}
            />
          ))}
        </ul>
      )}
      {isPlanning && <ScheduleSettings api={api} onClose={() => setPlanning(false)} />}
    </div>
  );
}

type TargetProps = {
  target: SnapshotTarget;
  isProtected: boolean;
  canCapture: boolean;
  /** Why the last try to take one has failed. */
  failure: string | undefined;
  busy: string | undefined;
  onOpen: () => void;
  onCapture: () => void;
  onProtect: (enabled: boolean) => void;
};

function Target({ target, isProtected, canCapture, failure, busy, onOpen, onCapture, onProtect }: TargetProps) {
  const { t } = useTranslation("snapshot");
  const { name, enabled, isDetached, snapshotCount, latestAt } = target;
  const count = t("totalItems", { count: snapshotCount, shown: snapshotCount.toLocaleString(uiLocale()) });
  const latest = latestAt > 0 ? formatSnapshotTime(latestAt) : undefined;
  return (
    <li data-snapshot-target={name} className="flex h-15 items-center gap-3 border-b border-line last:border-none">
      <button
        type="button"
        className="group/open flex h-full min-w-0 flex-1 cursor-pointer items-center gap-3 text-left"
        onClick={onOpen}
      >
        <Folder className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
        <span className="min-w-0 flex-1">
          <span dir="auto" className="block truncate text-small group-hover/open:text-accent">
            {name}
          </span>
          <span className="block truncate text-footnote text-tertiary">
            {[isDetached && t("detached"), count, latest].filter(Boolean).join(" · ")}
          </span>
        </span>
        <ChevronRight className="size-4 shrink-0 text-rest" aria-hidden />
      </button>
      {failure !== undefined && (
        <Explanation label={t("createFailed")} text={failure} className="text-error hover:text-error">
          <CircleAlert className="size-4" strokeWidth={1.75} aria-hidden />
        </Explanation>
      )}
      <IconTooltipButton
        label={t("actionCapture", { name })}
        disabled={!canCapture || busy !== undefined}
        className="grid size-8 cursor-pointer place-items-center rounded-control text-rest hover:bg-fill hover:text-primary disabled:cursor-default disabled:opacity-35"
        onClick={onCapture}
      >
        <Camera className="size-4" strokeWidth={1.75} aria-hidden />
      </IconTooltipButton>
      <Switch
        checked={isProtected && enabled}
        disabled={isDetached}
        ariaLabel={t("targetProtection", { name })}
        onCheckedChange={onProtect}
      />
    </li>
  );
}
