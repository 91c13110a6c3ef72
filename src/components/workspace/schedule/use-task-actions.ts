import { useMemo, useRef, useState } from "react";
import { snMatches } from "#shared/device-serial.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { t } from "#src/i18n/schedule.ts";
import {
  captureDeviceSessionScope,
  changeFailureText,
  type DeviceSessionScope,
  type LocalServerClient,
  refusalWords,
} from "#src/services/local-server/index.ts";
import { isUnclear } from "#src/services/local-server/settled.ts";
import { editTask, removeTask, startTask, StillOffError, turnTask } from "#src/services/schedules/task-changes.ts";
import { getCurrentLocalServerClient, useConnectionStore } from "#src/stores/connection/index.ts";
import { dropTask, putTask, refreshTasks } from "#src/stores/schedules/tasks.ts";
import { jobSupportsDeliverTargets } from "#src/utils/schedule/deliver-targets.ts";
import {
  type OrvellJob,
  orvellJobAgentId,
  orvellJobScopedKey,
  switchOf,
  taskOriginSessionId,
} from "#src/utils/schedule/job.ts";
import type { TaskPatch } from "#src/utils/schedule/task-draft.ts";
import { deviceTimezone, formatClockInZone } from "#src/utils/schedule/zones.ts";
import { useOpenConversation } from "../layout/feed/use-open-conversation.ts";

export const agentOf = (job: OrvellJob): string => orvellJobAgentId(job) ?? "main";

/** What the user reads of a failure. The runtime says some things better than we could, the way to it none. */
export function taskFailureText(error: unknown, otherwise: string): string {
  if (error instanceof OtherDevice) return t("schedule:errors.otherDevice");
  if (error instanceof StillOffError) return t("schedule:errors.stillOff");
  // What a gateway says on the way says nothing of the task.
  return (isUnclear(error) ? undefined : refusalWords(error)) ?? changeFailureText(error, otherwise);
}

/** The page works with another device than the one that was meant. */
export class OtherDevice extends Error {}

type Work = (client: LocalServerClient, session: DeviceSessionScope) => Promise<unknown>;

/** What can be done with a task wherever it is shown. One thing at a time for each task. */
export function useTaskActions() {
  const confirm = useConfirm();
  const openConversation = useOpenConversation();
  const running = useRef(new Set<string>());
  const [busy, setBusy] = useState<readonly string[]>([]);

  const actions = useMemo(() => {
    /** False when the same is under way already, or went wrong; the user has been told then. */
    async function act(
      key: string,
      noticeId: string,
      work: Work,
      // The device whose task was pressed.
      deviceSn = useConnectionStore.getState().targetSn,
    ): Promise<boolean> {
      const client = getCurrentLocalServerClient();
      const session = captureDeviceSessionScope();
      if (running.current.has(key)) return false;
      if (!client || !session || !snMatches(client.deviceSn, deviceSn)) {
        notify.error(t("schedule:errors.actionFailed"), { id: noticeId });
        return false;
      }
      running.current.add(key);
      setBusy([...running.current]);
      // What is said of it would otherwise stay for as long as the device that was left doesn't answer.
      const unsay = () => notify.dismiss(noticeId);
      session.signal.addEventListener("abort", unsay, { once: true });
      try {
        await work(client, session);
        return true;
      } catch (error) {
        if (session.isCurrent())
          notify.error(taskFailureText(error, t("schedule:errors.actionFailed")), { id: noticeId, cause: error });
        return false;
      } finally {
        running.current.delete(key);
        setBusy([...running.current]);
        session.signal.removeEventListener("abort", unsay);
        if (session.isCurrent()) void refreshTasks(client);
        else unsay();
      }
    }

    function runNow(job: OrvellJob): Promise<boolean> {
      if (job.state === "staged") return Promise.resolve(false);
      const key = orvellJobScopedKey(job);
      const id = `schedule-run:${key}`;
      return act(`run:${key}`, id, async (client, session) => {
        notify.loading(t("schedule:actions.runSubmitting"), { id });
        const result = await startTask(client, agentOf(job), job);
        if (!session.commit(() => putTask(client.deviceSn, result.job))) return notify.dismiss(id);
        if (result.runStatus === "already_running") return notify.info(alreadyRunningText(result.runningSince), { id });
        if (jobSupportsDeliverTargets(result.job)) return notify.info(t("schedule:actions.runStarted"), { id });
        // Older devices tell the result in the conversation alone.
        const place = taskOriginSessionId(result.job, agentOf(job));
        const isThere =
          place !== undefined &&
          (await client.getChatSession(agentOf(job), place).then(
            () => true,
            () => false,
          ));
        if (!session.isCurrent()) return notify.dismiss(id);
        if (isThere) await openConversation(agentOf(job), place);
        return notify.info(
          t(isThere ? "schedule:actions.runSubmitted" : "schedule:actions.runSubmittedWithoutConversation"),
          { id },
        );
      });
    }

    function toggle(job: OrvellJob): Promise<boolean> {
      const key = orvellJobScopedKey(job);
      return act(key, `schedule-toggle:${key}`, async (client, session) => {
        const changed = await turnTask(client, agentOf(job), job.id, switchOf(job));
        session.commit(() => putTask(client.deviceSn, changed));
      });
    }

    async function remove(job: OrvellJob): Promise<boolean> {
      const key = orvellJobScopedKey(job);
      const { targetSn } = useConnectionStore.getState();
      const isSure = await confirm({
        appearance: "standard",
        status: "warning",
        title: t("schedule:delete.title", { name: `\u2068${job.name || t("schedule:unnamed")}\u2069` }),
        description: t("schedule:delete.description"),
        confirmLabel: t("schedule:delete.confirm"),
        cancelLabel: t("schedule:delete.keep"),
        tone: "destructive",
      });
      if (!isSure) return false;
      const work: Work = async (client, session) => {
        await removeTask(client, agentOf(job), job.id);
        session.commit(() => dropTask(key));
      };
      return act(key, `schedule-delete:${key}`, work, targetSn);
    }

    /**
     * Fails when the device didn't take it; forms say so themselves. Ids of tasks mean others on another device, so the
     * one is named whose task it is.
     */
    async function save(deviceSn: string | undefined, job: OrvellJob, change: TaskPatch): Promise<void> {
      const client = getCurrentLocalServerClient();
      const session = captureDeviceSessionScope();
      if (client && !snMatches(client.deviceSn, deviceSn)) throw new OtherDevice();
      if (!client || !session) throw new Error("the device isn't connected");
      const changed = await editTask(client, agentOf(job), job, change);
      session.commit(() => putTask(client.deviceSn, changed));
    }

    return { runNow, toggle, remove, save };
  }, [confirm, openConversation]);

  return { actions, busy };
}

/** That nothing was started, because it runs since then. */
export function alreadyRunningText(since: string | null): string {
  const time = formatClockInZone(since, deviceTimezone());
  return time ? t("schedule:actions.runAlreadyRunning", { time }) : t("schedule:actions.runAlreadyRunningNoTime");
}
