import { MessageCircle } from "lucide-react";
import { useEffect, useState } from "react";
import { BoundedMap } from "#shared/bounded-map.ts";
import { Button } from "#src/components/ui/button.tsx";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { AppSideDrawer, AppSideDrawerHeader } from "#src/components/workspace/beside/side-drawer.tsx";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/schedule.ts";
import { captureDeviceSessionScope, type LocalServerClient } from "#src/services/local-server/index.ts";
import { isMissingJob } from "#src/services/schedules/task-changes.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { type OrvellJob, orvellJobScopedKey, taskOriginSessionId } from "#src/utils/schedule/job.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { ChatConversationSkeleton } from "../../chat/panel/conversation-skeleton.tsx";
import { agentOf, taskFailureText } from "../use-task-actions.ts";
import { agentNameOf } from "./detail-pane.tsx";

const SessionChat = laterComponent(
  async () => (await import("../../generated-app/chat/session-chat.tsx")).SessionChat,
  <ChatConversationSkeleton />,
);
const WIDTH = { storageKey: STORAGE_KEYS.taskDiscussionWidth, cssVar: "--task-discussion-drawer-width" } as const;

/** Talks that were begun here, by device and task: the task's own conversation may only come with its first run. */
const begun = new BoundedMap<string, string>(64);
const keyOf = (client: LocalServerClient, job: OrvellJob) => `${client.deviceSn}\0${orvellJobScopedKey(job)}`;

type Place = { key: string; sessionId: string | null };

/** The conversation in which a task is talked about. Null when there is none, undefined until that is known. */
function useDiscussion(job: OrvellJob) {
  const client = useStandingLocalServerClient();
  const agentId = agentOf(job);
  const key = client && keyOf(client, job);
  const own = taskOriginSessionId(job, agentId);
  const [place, setPlace] = useState<Place>();
  useEffect(() => {
    if (!client || !key) return undefined;
    const { isOver, end } = ownLife();
    const find = async (): Promise<string | null> => {
      const known = [own, begun.get(key)].filter((id) => id !== undefined);
      for (const id of known) {
        try {
          await client.getChatSession(agentId, id);
          return id;
        } catch (error) {
          // What can't be asked for now may be there all the same.
          if (!isMissingJob(error)) return id;
        }
      }
      return null;
    };
    void find().then((sessionId) => !isOver() && setPlace({ key, sessionId }));
    return end;
  }, [client, key, agentId, own]);
  const begin = async () => {
    const session = captureDeviceSessionScope();
    if (!key || !session) throw new Error("the device isn't connected");
    const { createSession } = useChatStore.getState();
    const sessionId = await createSession(agentId, { activate: false, preserveLastConversation: true });
    session.commit(() => {
      begun.set(key, sessionId);
      setPlace({ key, sessionId });
    });
  };
  return { sessionId: place?.key === key ? place?.sessionId : undefined, begin };
}

function TaskDiscussionBody({ job }: { job: OrvellJob }) {
  const { t } = useTranslation("schedule");
  const agentId = agentOf(job);
  const name = useWorkspaceStore((state) => agentNameOf(state.agents, agentId));
  const { sessionId, begin } = useDiscussion(job);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState("");
  if (sessionId === undefined) return <ChatConversationSkeleton />;
  if (sessionId !== null) return <SessionChat agent={{ id: agentId, name }} conversationId={sessionId} />;
  const start = async () => {
    setBusy(true);
    setError("");
    try {
      await begin();
    } catch (failure) {
      setError(taskFailureText(failure, t("errors.createSessionFailed")));
    } finally {
      setBusy(false);
    }
  };
  return (
    <EmptyState
      className="flex-1"
      icon={MessageCircle}
      title={t("taskDetail.noDiscussion")}
      description={error || t("taskDetail.noDiscussionNote")}
      action={
        <Button variant="outline" size="sm" busy={busy} onClick={() => void start()}>
          {t("taskDetail.beginDiscussion")}
        </Button>
      }
    />
  );
}

type TaskDiscussionDrawerProps = {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  label: string;
  job: OrvellJob;
};

/** The talk about a task, beside it. Nothing of it is made before it is first opened. */
export function TaskDiscussionDrawer({ open, onOpenChange, label, job }: TaskDiscussionDrawerProps) {
  const { t } = useTranslation("schedule");
  const [wasOpen, setWasOpen] = useState(open);
  if (open && !wasOpen) setWasOpen(true);
  if (!wasOpen) return null;
  return (
    <AppSideDrawer
      open={open}
      onOpenChange={onOpenChange}
      title={label}
      description={t("taskDetail.discussTask")}
      resizeLabel={t("taskDetail.resize")}
      width={WIDTH}
    >
      <AppSideDrawerHeader
        onClose={() => onOpenChange(false)}
        closeLabel={t("taskDetail.collapseDiscussion")}
        className="justify-start"
      >
        <h2 className="truncate text-small font-semibold">{label}</h2>
      </AppSideDrawerHeader>
      <TaskDiscussionBody job={job} />
    </AppSideDrawer>
  );
}
