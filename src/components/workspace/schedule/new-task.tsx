import { ChevronRight, MessageSquare, PencilLine, Plus } from "lucide-react";
import { useState } from "react";
import { snMatches } from "#shared/device-serial.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { useIsThere } from "#src/hooks/use-is-there.ts";
import { t, useTranslation } from "#src/i18n/schedule.ts";
import {
  AGENT_CONTENT_BLOCKED,
  captureDeviceSessionScope,
  LocalServerError,
} from "#src/services/local-server/index.ts";
import { createTask, isUnclear } from "#src/services/schedules/task-changes.ts";
import { createCronJobsClient } from "#src/services/local-server/domains/cron-jobs.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { KeptText } from "#src/stores/chat/drafts/kept-text.ts";
import { formEntry } from "#src/stores/chat/drafts/own-entry.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { getCurrentLocalServerClient, useDeviceInUse } from "#src/stores/connection/index.ts";
import { putTask, refreshTasks, useTaskStore } from "#src/stores/schedules/tasks.ts";
import { defaultAgentId, useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { jobSupportsDeliverTargets } from "#src/utils/schedule/deliver-targets.ts";
import { isScheduleInPastError } from "./form/edit-dialog.tsx";
import { ScheduledTaskManualDialog, type SentTries } from "./form/manual-dialog.tsx";
import {
  beginningToday,
  createScheduledTaskManualDraft,
  MISSING_ORIGIN_SESSION,
  resolveManualOriginSessionId,
  type ScheduledTaskManualDraft,
  scheduledTaskManualDraftToRequest,
} from "./form/manual-draft.ts";
import { ScheduleSelectField } from "./form/schedule-select-field.tsx";
import { taskFailureText } from "./use-task-actions.ts";
import type { useTaskConversation } from "./use-task-conversation.ts";

type Conversation = ReturnType<typeof useTaskConversation>;

/** Whether the device's tasks can report to several places. Unknown until there is a task. */
function useDeliverySupport(): "yes" | "no" | "unknown" {
  return useTaskStore(({ jobs: [first] }) => (first ? (jobSupportsDeliverTargets(first) ? "yes" : "no") : "unknown"));
}

type NewTaskButtonProps = { look?: "main" | "outline"; onChoose: (how: "chat" | "form") => void };

/** A task comes from a talk with an agent or from a form. */
export function NewTaskButton({ look = "main", onChoose }: NewTaskButtonProps) {
  const { t } = useTranslation("schedule");
  const row = (how: "chat" | "form", Icon: typeof Plus) => ({
    key: how,
    icon: <Icon className="size-4" strokeWidth={1.75} />,
    label: (
      <span className="grid py-0.5">
        <span>{t(`new.${how}`)}</span>
        <span className="text-caption whitespace-normal text-tertiary">{t(`new.${how}Note`)}</span>
      </span>
    ),
    extra: <ChevronRight className="size-3.5 text-rest" aria-hidden />,
  });
  return (
    <Dropdown
      items={[row("chat", MessageSquare), row("form", PencilLine)]}
      onSelect={(key) => onChoose(key as "chat")}
      placement="bottomRight"
      menuClassName="w-75"
    >
      <Button variant={look === "main" ? "default" : "outline"} size="toolbar">
        <Plus />
        {t("new.button")}
      </Button>
    </Dropdown>
  );
}

type DialogProps = { agentId: string | undefined; onClose: () => void };

/** Which agent is told about the task, and in which conversation. */
export function CreateInChatDialog({
  agentId: given,
  onClose,
  createInChat,
}: DialogProps & Pick<Conversation, "createInChat">) {
  const { t } = useTranslation(["schedule", "common"]);
  const agents = useWorkspaceStore((state) => state.agents);
  const [agentId, setAgentId] = useState(given ?? defaultAgentId(agents) ?? "");
  const conversations = useChatStore((state) => state.conversationsByAgent[agentId]);
  const isThere = useIsThere();
  const [place, setPlace] = useState("new");
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState("");
  const go = async () => {
    setBusy(true);
    setError("");
    try {
      await createInChat(agentId, place === "new" ? undefined : place, isThere);
      // Whoever has called it off may be filling in the form by now.
      if (isThere()) onClose();
    } catch (failure) {
      setError(taskFailureText(failure, t("schedule:errors.createSessionFailed")));
    } finally {
      setBusy(false);
    }
  };
  return (
    <Modal
      open
      onClose={onClose}
      title={t("schedule:new.chatTitle")}
      width="max-w-100"
      footer={
        <>
          <Button variant="outline" onClick={onClose}>
            {t("common:cancel")}
          </Button>
          <Button busy={busy} disabled={!agentId} onClick={() => void go()}>
            {t("schedule:new.goToChat")}
          </Button>
        </>
      }
    >
      <p>{t("schedule:new.chatDescription")}</p>
      <div className="mt-4 grid gap-3">
        <ScheduleSelectField
          label={t("schedule:form.agent")}
          variant="field"
          value={agentId}
          options={agents.map(({ id, name }) => ({ key: id, label: name }))}
          onSelect={(id) => {
            setAgentId(id);
            setPlace("new");
          }}
        />
        <ScheduleSelectField
          label={t("schedule:new.conversation")}
          variant="field"
          value={place}
          options={[
            { key: "new", label: t("schedule:new.newConversation") },
            ...(conversations ?? []).slice(0, 20).map(({ id, title }) => ({ key: id, label: title || "…" })),
          ]}
          onSelect={setPlace}
          menuWidthClassName="w-75 [--most:20rem]"
        />
      </div>
      {error && (
        <p role="alert" className="mt-3 text-footnote text-error">
          {error}
        </p>
      )}
    </Modal>
  );
}

/** Older devices take a task for several places and tell it in the conversation alone. */
async function checkDelivery(agentId: string, id: string): Promise<void> {
  const client = getCurrentLocalServerClient();
  const session = captureDeviceSessionScope();
  if (!client || !session) return;
  try {
    const jobs = createCronJobsClient(client, agentId);
    if (jobSupportsDeliverTargets(await jobs.get(id)) || !session.isCurrent()) return;
    const job = await jobs.update(id, { deliver: "origin" });
    session.commit(() => putTask(client.deviceSn, job));
    notify.info(t("schedule:delivery.legacyReverted"));
  } catch (error) {
    console.warn("[schedule] verify delivery support failed:", error);
  }
}

/** A new task from the form. However often it is sent, the device has it once. */
export function CreateByFormDialog({ agentId, onClose }: DialogProps) {
  const { t } = useTranslation("schedule");
  const agents = useWorkspaceStore((state) => state.agents);
  const support = useDeliverySupport();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState("");
  const deviceInUse = useDeviceInUse();
  const [deviceSn] = useState(deviceInUse);
  /** What the task should do, as far as it is written. */
  const [kept] = useState(() => new KeptText(formEntry("new-task")));
  const close = () => {
    kept.write("");
    onClose();
  };
  /** The conversation's id is random and tells the task from all others, also after an answer that got lost. */
  const originOf = (agent: string): string | null => {
    const knownSessionIds = Object.values(useChatStore.getState().conversationsByAgent)
      .flat()
      .map(({ id }) => id);
    const iamUserId = useAuthStore.getState().userInfo?.sub;
    return resolveManualOriginSessionId({ agentId: agent, knownSessionIds, iamUserId });
  };

  const create = async (draft: ScheduledTaskManualDraft, tries: SentTries) => {
    const client = getCurrentLocalServerClient();
    const session = captureDeviceSessionScope();
    if (!client || !session) return setError(t("errors.createFailed"));
    if (!snMatches(client.deviceSn, deviceSn)) return setError(t("errors.otherDevice"));
    setBusy(true);
    setError("");
    try {
      const earlier = tries.placeOf(draft.agentId.trim());
      const originSessionId = earlier ?? originOf(draft.agentId.trim());
      const options = { originSessionId, deliverySelectable: support !== "no" };
      const { agentId: owner, request } = scheduledTaskManualDraftToRequest(draft, options);
      // Whatever ends now, the next try knows that the device may have it.
      if (!earlier) await tries.note(owner, request.origin.chat_id);
      const isMade = (job: { origin?: { chat_id?: string } }) => job.origin?.chat_id === request.origin.chat_id;
      const job = await createTask(client, owner, request, { isMade, mayExist: earlier !== undefined });
      session.commit(() => putTask(client.deviceSn, job));
      if (support === "unknown" && request.deliver !== "origin") void checkDelivery(owner, job.id);
      close();
      if (session.isCurrent()) await refreshTasks(client);
    } catch (failure) {
      setError(failureText(failure));
    } finally {
      setBusy(false);
    }
    return undefined;
  };
  const failureText = (failure: unknown): string => {
    if (failure instanceof LocalServerError && failure.code === AGENT_CONTENT_BLOCKED)
      return t("errors.contentBlocked");
    if (isScheduleInPastError(failure)) return t("errors.scheduleInPast");
    if (isUnclear(failure)) return t("errors.createUnclear");
    const isOwn = failure instanceof Error && failure.message === MISSING_ORIGIN_SESSION;
    return isOwn ? t("errors.createFailed") : taskFailureText(failure, t("errors.createFailed"));
  };
  const [initial] = useState(() => ({
    ...beginningToday(createScheduledTaskManualDraft(agentId ?? defaultAgentId(agents) ?? "")),
    deliverTargets: ["origin"],
  }));
  return (
    <ScheduledTaskManualDialog
      open
      agentId={initial.agentId}
      busy={busy}
      error={error}
      delivery={support === "no" ? undefined : {}}
      initialDraft={initial}
      form="new task"
      kept={kept}
      onClose={close}
      onSubmit={create}
      onClearError={() => setError("")}
    />
  );
}
