import "#src/i18n/chat.ts";
import { CalendarClock, CalendarX } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { ForeignText } from "#src/components/ui/foreign-text.tsx";
import { useTranslation } from "#src/i18n/schedule.ts";
import { createCronJobsClient } from "#src/services/local-server/domains/cron-jobs.ts";
import { refusalWords } from "#src/services/local-server/index.ts";
import { cronAnswerOf, cronJobOf, findCronActionDone, wantedRepeat, wantedTask } from "#src/stores/chat/cron/card.ts";
import { again } from "#src/services/page/again.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import { useDeviceTimezone } from "#src/stores/schedules/device-timezone.ts";
import type { CronTask } from "#src/utils/chat-text/cron-proposals.ts";
import type { OrvellJob } from "#src/utils/schedule/job.ts";
import {
  delayedUntil,
  formatNextRun,
  formatRepeatLabel,
  formatScheduleString,
  scheduleToHuman,
} from "#src/utils/schedule/schedule-text.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { deliveryTargetLabel, toldText } from "../../schedule/delivery-names.ts";
import { useMessageContext } from "../bubble/surroundings.ts";
import { DecisionCard, ToBeRead } from "./decision-card.tsx";

const LOOK_AGAIN_MS = 10_000;

const Line = ({ name, children }: { name: string; children: ReactNode }) =>
  children ? (
    <div>
      <dt className="text-caption text-tertiary">{name}</dt>
      <dd className="text-primary">
        <ToBeRead>{children}</ToBeRead>
      </dd>
    </div>
  ) : null;

/** Whoever has written it may want to hide something there. */
const foreign = (text: string | undefined) => text && <ForeignText>{text}</ForeignText>;

/** Words of a place as the proposal names it. */
function placeText({ deliver }: CronTask): string {
  if (deliver?.mode === "specified") return `${deliver.sendTo.channel} · ${deliver.sendTo.chatName}`;
  return deliveryTargetLabel(deliver?.mode ?? "origin");
}

type CronTaskCardProps = {
  message: Message;
  conversationId: string;
  agentId: string;
  task: CronTask;
  /** Its place among the tasks of the reply. */
  nth?: number;
};

/**
 * A scheduled task that the agent wants to make, change or delete. It stands here as the device would get it, whatever
 * the agent says of it: what isn't shown isn't agreed to.
 */
export function CronTaskCard({ message, conversationId, agentId, task, nth = 0 }: CronTaskCardProps) {
  const { t } = useTranslation(["schedule", "chat"]);
  const client = useLocalServerClient();
  const zone = useDeviceTimezone();
  const { mode = "create" } = task;
  const answer = cronAnswerOf(conversationId, message, nth);
  const { openTask } = useMessageContext();
  /** The task for which all of this is so without an answer from here. */
  const [done, setDone] = useState<string>();
  const isDone = done !== undefined;
  const [before, setBefore] = useState<OrvellJob>();
  const isAsked = answer === undefined;
  const key = JSON.stringify(task);
  // The task that goes is the one that the device has under this id, whatever the agent calls it.
  const isUnnamed = mode === "delete" && !before;
  useEffect(() => {
    if (!client || !isAsked) return undefined;
    const { isOver, end } = ownLife();
    const look = async () => {
      const task = JSON.parse(key) as CronTask;
      const [done, job] = await Promise.allSettled([
        findCronActionDone(client, conversationId, task, message.createdAt),
        task.jobId ? createCronJobsClient(client, agentId).get(task.jobId) : undefined,
      ]);
      if (isOver()) return;
      if (done.status === "fulfilled") setDone(done.value);
      else console.warn("[schedule] whether a proposal was carried out isn't known:", done.reason);
      if (job.status === "fulfilled") setBefore(job.value);
    };
    void look();
    const rest = isUnnamed ? again(LOOK_AGAIN_MS, () => void look()) : undefined;
    return () => {
      end();
      rest?.();
    };
  }, [client, conversationId, agentId, key, isAsked, isUnnamed, message.createdAt]);

  const respondCronAction = useChatStore((state) => state.respondCronAction);
  const wanted = wantedTask(task);
  const repeat = wantedRepeat(task, before);
  // What is shown is what counts, though the task may run meanwhile.
  const shown = repeat ? { ...task, repeat } : task;
  const act = (choice: "confirm" | "cancel") => () => respondCronAction(conversationId, message.id, shown, choice, nth);
  const decision = answer ?? (isDone ? "confirmed" : undefined);
  const isDeletion = mode === "delete";
  const was = before && !isDeletion && !isDone ? before : undefined;
  const changed = (now: string, then: string | undefined) =>
    then && then !== now ? (
      <span className="block text-caption text-tertiary">{foreign(t("schedule:card.before", { text: then }))}</span>
    ) : null;
  // A changed task keeps its own zone. Until that is known, its hours can't be told on the device's clocks.
  const isZoneUnknown = isAsked && mode === "edit" && !before;
  const soon = delayedUntil(wanted.schedule, message.turnFinishedAt ?? Date.parse(message.createdAt));
  const when = soon
    ? formatNextRun(soon, zone)
    : isZoneUnknown
      ? wanted.schedule
      : formatScheduleString(wanted.schedule, { timezone: before?.timezone, displayTimezone: zone });
  const whenBefore = before && scheduleToHuman(before, zone);
  const isPlanned = decision === "confirmed" && !isDeletion;
  const jobId = isPlanned ? (cronJobOf(conversationId, message, nth) ?? done ?? task.jobId) : undefined;
  return (
    <DecisionCard
      icon={isDeletion ? <CalendarX className="size-4" /> : <CalendarClock className="size-4" />}
      title={(isPlanned && (wanted.name || before?.name)) || t(`schedule:card.title.${mode}`)}
      about={JSON.stringify([shown, before?.name, before?.prompt])}
      isDangerous={isDeletion}
      isUnknown={isUnnamed}
      labels={{ confirm: t(`schedule:card.confirm.${mode}`), cancel: t("schedule:card.cancel") }}
      outcomes={{ confirm: t(`schedule:card.done.${mode}`), cancel: t("schedule:card.declined") }}
      outcome={
        decision ? { state: "decided", decision: decision === "confirmed" ? "confirm" : "cancel" } : { state: "open" }
      }
      afterwards={
        jobId &&
        openTask && (
          <Button variant="link" size="auto" aria-haspopup="dialog" onClick={() => openTask(jobId)}>
            {t("schedule:card.open")}
          </Button>
        )
      }
      onAction={{ confirm: act("confirm"), cancel: act("cancel") }}
      reasonOf={refusalWords}
    >
      <dl className="grid gap-2.5">
        {isDeletion ? (
          <>
            <Line name={t("schedule:form.name")}>
              {foreign(before?.name ?? (isAsked && !isDone ? "…" : task.name))}
            </Line>
            <Line name={t("schedule:form.when")}>{whenBefore}</Line>
            <Line name={t("schedule:form.prompt")}>{foreign(before?.prompt)}</Line>
          </>
        ) : (
          <>
            {!isPlanned && (
              <Line name={t("schedule:form.name")}>
                {foreign(wanted.name)}
                {changed(wanted.name, was?.name)}
              </Line>
            )}
            <Line name={t("schedule:form.when")}>
              {when || whenBefore}
              {when && changed(when, was && whenBefore)}
            </Line>
            <Line name={t("schedule:detail.budget")}>
              {repeat && (
                <>
                  {formatRepeatLabel(repeat)}
                  {changed(formatRepeatLabel(repeat), was?.repeat && formatRepeatLabel(was.repeat))}
                </>
              )}
            </Line>
            <Line name={t("schedule:form.prompt")}>
              {foreign(wanted.prompt || before?.prompt)}
              {wanted.prompt && changed(wanted.prompt, was?.prompt)}
            </Line>
            <Line name={t("schedule:detail.toldIn")}>
              {foreign(placeText(task))}
              {changed(placeText(task), was && toldText(was))}
            </Line>
          </>
        )}
      </dl>
    </DecisionCard>
  );
}
