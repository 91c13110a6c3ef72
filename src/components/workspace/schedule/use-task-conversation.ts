import { useMemo } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/schedule.ts";
import { captureDeviceSessionScope } from "#src/services/local-server/index.ts";
import { isMissingJob } from "#src/services/schedules/task-changes.ts";
import { captureDraftScope, getDraft, isDraftScopeActive, useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { noteConversation } from "#src/stores/schedules/conversations.ts";
import { isForeignZone } from "#src/stores/schedules/device-timezone.ts";
import { type OrvellJob, taskConversationAvailability, taskOriginSessionId } from "#src/utils/schedule/job.ts";
import { deviceTimezone } from "#src/utils/schedule/zones.ts";
import { useOpenConversation } from "../layout/feed/use-open-conversation.ts";
import { agentOf, taskFailureText } from "./use-task-actions.ts";

const DRAFT_NOT_SAVED = "chat:inputBar.draftNotSaved";

/** How a new task is asked for. Where the device has another clock, the words say whose is meant. */
export const getScheduledTaskCreatePrompt = (): string => {
  const zone = deviceTimezone();
  return isForeignZone(zone) ? t("schedule:createPromptWithTimezone", { zone }) : t("schedule:createPrompt");
};

const newSession = (agentId: string) =>
  useChatStore.getState().createSession(agentId, { activate: false, preserveLastConversation: true });

/** Runs a step that leaves this page; whoever holds the page may have to close first. */
export type LeaveForNavigation = (step: () => Promise<boolean>) => unknown;

/** Where nothing has to close. Always the same function, so that lists draw only the rows that have changed. */
const leaveAtOnce: LeaveForNavigation = (step) => step();

/** The ways from tasks into the chat. */
export function useTaskConversation(leave = leaveAtOnce) {
  const openConversation = useOpenConversation();
  return useMemo(() => {
    /** Puts the text into an empty composer, never over what stands there, and goes to the conversation. */
    const goTo = (agentId: string, sessionId: string, draft: string | undefined, isCurrent: () => boolean) =>
      leave(async () => {
        if (!isCurrent()) return false;
        const scope = captureDraftScope();
        if (
          draft &&
          !getDraft(sessionId, scope).trim() &&
          !useDraftStore.getState().setDraft(sessionId, draft, scope)
        ) {
          notify.warning(t(DRAFT_NOT_SAVED), { id: DRAFT_NOT_SAVED });
          return false;
        }
        // A new one has nothing to load, so nobody would ever say that it has come.
        useChatStore.getState().setActiveConversation(sessionId);
        await openConversation(agentId, sessionId);
        useChatStore.getState().requestComposerFocus(sessionId);
        return true;
      });

    const standing = () => {
      const scope = captureDraftScope();
      const session = captureDeviceSessionScope();
      return () => isDraftScopeActive(scope) && session?.isCurrent() === true;
    };

    /**
     * Lets an agent make a task, in one of its conversations or in a new one, if the user still wants that by then. Fails
     * where none can be begun.
     */
    async function createInChat(
      agentId: string,
      sessionId: string | undefined,
      isWanted: () => boolean,
    ): Promise<void> {
      const isCurrent = standing();
      const target = sessionId ?? (await newSession(agentId));
      if (isWanted() && isCurrent()) await goTo(agentId, target, getScheduledTaskCreatePrompt(), isCurrent);
    }

    /** The conversation to which a task reports. */
    async function open(job: OrvellJob): Promise<void> {
      const isCurrent = standing();
      const agentId = agentOf(job);
      if (taskConversationAvailability(job, agentId) === "notDelivered")
        return void notify.info(t("schedule:actions.openConversationNotDelivered"));
      const sessionId = taskOriginSessionId(job, agentId);
      const client = getCurrentLocalServerClient();
      if (!client || !sessionId) return void notify.info(t("schedule:actions.openConversationUnavailable"));
      try {
        await client.getChatSession(agentId, sessionId);
      } catch (error) {
        if (!isCurrent()) return undefined;
        if (isMissingJob(error)) noteConversation(client.deviceSn, sessionId, "missing");
        const why = !isMissingJob(error)
          ? "openConversationUnavailable"
          : job.last_run_at
            ? "openConversationDeleted"
            : "openConversationPendingFirstRun";
        return void notify.info(t(`schedule:actions.${why}`));
      }
      if (isCurrent()) await goTo(agentId, sessionId, undefined, isCurrent);
      return undefined;
    }

    /** Lets the agent change a task that no form can show. */
    async function editInChat(job: OrvellJob): Promise<void> {
      const isCurrent = standing();
      const agentId = agentOf(job);
      try {
        const known = taskOriginSessionId(job, agentId);
        const client = getCurrentLocalServerClient();
        const isThere = known && client && (await client.getChatSession(agentId, known).then(Boolean, () => false));
        const target = isThere ? known : await newSession(agentId);
        const text = t("schedule:editPrompt", { name: job.name });
        if (isCurrent()) await goTo(agentId, target, text, isCurrent);
      } catch (error) {
        if (isCurrent())
          notify.error(taskFailureText(error, t("schedule:errors.createSessionFailed")), { cause: error });
      }
    }

    return { createInChat, open, editInChat };
  }, [leave, openConversation]);
}
