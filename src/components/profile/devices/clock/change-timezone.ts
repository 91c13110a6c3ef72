import { useNavigate } from "@tanstack/react-router";
import { useState } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { useIsThere } from "#src/hooks/use-is-there.ts";
import { t } from "#src/i18n/deviceSettings.ts";
import { alignJobsTimezone, listAllCronJobs } from "#src/services/local-server/domains/cron-jobs.ts";
import { captureDeviceSessionScope, type LocalServerClient } from "#src/services/local-server/index.ts";
import { settledIf } from "#src/services/local-server/settled.ts";
import { currentClientOf } from "#src/stores/connection/index.ts";
import { tellDeviceTimezone } from "#src/stores/schedules/device-timezone.ts";
import { refreshTasks } from "#src/stores/schedules/tasks.ts";
import { deriveStatus, type OrvellJob, orvellJobAgentId } from "#src/utils/schedule/job.ts";
import { offsetMismatches } from "#src/utils/schedule/zones.ts";
import type { TimezoneAlignProps } from "./align-dialog.tsx";

/** Sets the device's clock. After a lost answer the device itself tells which zone it has. */
export async function setTimezone(client: LocalServerClient, timezone: string): Promise<void> {
  const session = captureDeviceSessionScope(client);
  await settledIf(
    () => client.setDeviceTimezone(timezone),
    async () => (await client.getDeviceTimeSettings()).timezone === timezone,
  );
  session?.commit(() => tellDeviceTimezone(client.deviceSn, timezone));
}

const isOfFormerZone = (job: OrvellJob, timezone: string) =>
  deriveStatus(job) !== "done" && offsetMismatches(job.schedule, job.timezone, timezone, Date.now());

type Found = { timezone: string; jobs: readonly OrvellJob[] };

/** Finds the tasks that still run by another clock than the device's, and asks what becomes of them. */
export function useTasksOfFormerZone(client: LocalServerClient) {
  const navigate = useNavigate();
  const [found, setFound] = useState<Found>({ timezone: "", jobs: [] });
  const [open, setOpen] = useState(false);
  const [busy, setBusy] = useState(false);
  const close = () => setOpen(false);
  const isThere = useIsThere();

  const find = async (timezone: string) => {
    // The zone may have been set over a connection that has been renewed since.
    const jobs = await listAllCronJobs(currentClientOf(client), true).catch((error: unknown) => {
      console.warn("[timezone] the device's tasks can't be read:", error);
      return [];
    });
    const others = jobs.filter((job) => isOfFormerZone(job, timezone));
    if (!isThere()) return;
    setFound({ timezone, jobs: others });
    setOpen(others.length > 0);
  };
  const alignAll = async () => {
    const session = captureDeviceSessionScope(client);
    const tellFailed = (count: number) => notify.warning(t("deviceSettings:timezone.alignPartly", { count }));
    // The device is being sought. The question stays until the tasks have been moved.
    if (!session) return tellFailed(found.jobs.length);
    setBusy(true);
    const tasks = found.jobs.map((job) => ({ agent_id: orvellJobAgentId(job) ?? "main", id: job.id }));
    const { changed, failed } = await alignJobsTimezone(client, tasks, found.timezone);
    setBusy(false);
    if (failed > 0) tellFailed(failed);
    if (changed > 0) close();
    if (!session.isCurrent()) return undefined;
    if (failed === 0) notify.success(t("deviceSettings:timezone.aligned", { count: changed }));
    return refreshTasks(client);
  };
  const dialog: TimezoneAlignProps = {
    open,
    count: found.jobs.length,
    busy,
    onAlignAll: () => void alignAll(),
    onKeepAll: close,
    onViewTasks: () => {
      close();
      void navigate({ to: "/workspace/schedules" });
    },
    onOpenChange: (next) => !busy && setOpen(next),
  };
  return { find, dialog };
}
