import { Monitor } from "lucide-react";
import { type ReactNode } from "react";
import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/computer.ts";
import { agentIdForConversation } from "#src/stores/chat/turns.ts";
import { decideProgramTask, stopComputerTask, useBrowserHostStore } from "#src/stores/pc-node/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { useNow } from "#src/hooks/use-now.ts";
import { BEHIND_COMPOSER } from "../behind-composer.ts";

/** What agents do on this computer just now. It stays in every chat: the way to end it must always be near. */
export function ComputerStrip() {
  const { t } = useTranslation("computer");
  const task = useBrowserHostStore(({ task }) => task);
  const isAsked = task?.state === "awaiting_approval";
  const agent = useAgentOf(task?.session_id);
  return (
    <>
      <ProgramStrip />
      {task && (
        <Strip text={t(isAsked ? "task.asks" : `task.${task.kind}`, { agent })} line={task.line}>
          <Button variant="ghost" size="sm" onClick={stopComputerTask}>
            {t("task.stop")}
          </Button>
        </Strip>
      )}
    </>
  );
}

/** Who it is: the strip stands in all chats, also in those of others. */
function useAgentOf(sessionId: string | undefined): string {
  const { t } = useTranslation("computer");
  const id = sessionId === undefined ? null : agentIdForConversation(sessionId);
  return useWorkspaceStore(({ agents }) => agents.find((one) => one.id === id)?.name) ?? t("task.agent");
}

const ASKS = ["requested", "awaiting_task_authorization", "awaiting_action_confirmation"];

const MINUTE = 60_000;
/** Nobody is allowed in for longer, whatever a clock says that is looked at now and then. */
const LONGEST = 10;
/** Before that nobody needs more. */
const RENEWED_FROM = 3;

function ProgramStrip() {
  const { t } = useTranslation("computer");
  const task = useBrowserHostStore(({ pcUIStatus }) => pcUIStatus?.task);
  const minutes = useMinutesUntil(task?.expires_at);
  const agent = useAgentOf(useBrowserHostStore(({ programSession }) => programSession));
  if (!task) return null;
  const stop = (
    <Button variant="ghost" size="sm" onClick={() => void decideProgramTask("cancel")}>
      {t("task.stop")}
    </Button>
  );
  if (ASKS.includes(task.state))
    return (
      <Strip text={t("task.asks", { agent })} line={task.app ?? ""}>
        {stop}
      </Strip>
    );
  const isPaused = task.state === "paused_by_user";
  const using = task.app ? t("task.using", { agent, app: task.app, minutes }) : t("task.usingAll", { agent, minutes });
  return (
    <Strip text={isPaused ? t("task.paused") : using} line="">
      {minutes <= RENEWED_FROM && (
        <AgreeButton variant="ghost" size="sm" onClick={() => void decideProgramTask("renew")}>
          {t("task.renew")}
        </AgreeButton>
      )}
      {/* Whoever moves the mouse to press "Pause" has paused it already. That press mustn't let the agent go on. */}
      {isPaused ? (
        <AgreeButton variant="ghost" size="sm" onClick={() => void decideProgramTask("resume")}>
          {t("task.resume")}
        </AgreeButton>
      ) : (
        <Button variant="ghost" size="sm" onClick={() => void decideProgramTask("pause")}>
          {t("task.pause")}
        </Button>
      )}
      {stop}
    </Strip>
  );
}

function useMinutesUntil(time = 0): number {
  const now = useNow(MINUTE / 4, time !== 0);
  return Math.min(LONGEST, Math.max(1, Math.ceil((time - now) / MINUTE)));
}

const Strip = ({ text, line, children }: { text: string; line: string; children: ReactNode }) => (
  <div className={cn(BEHIND_COMPOSER, "flex items-center gap-2 pr-2 pl-4 text-footnote text-secondary")}>
    <Monitor className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
    <div className="min-w-0 flex-1">
      <p role="status">{text}</p>
      {line && <p className="truncate font-mono text-caption text-tertiary">{line}</p>}
    </div>
    {children}
  </div>
);
