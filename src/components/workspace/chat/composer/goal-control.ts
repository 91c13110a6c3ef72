import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/index.ts";
import { useGoalStateStore } from "#src/stores/chat/goal-state.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";

/** Whether the conversation works towards a goal, or has one that waits. */
export const useGoal = (conversationId: string | null): "running" | "paused" | undefined =>
  useGoalStateStore(({ goalBySession }) => {
    const state = goalBySession.get(conversationId ?? "")?.state;
    return state === "running" || state === "paused" ? state : undefined;
  });

/** False when the device didn't do it; the user has been told. */
export async function runGoalControl(
  agentId: string,
  sessionId: string,
  action: "pause" | "resume" | "clear",
): Promise<boolean> {
  try {
    const client = getCurrentLocalServerClient();
    if (!client) throw new Error("no device is connected");
    await client.goalControl(agentId, sessionId, action);
    return true;
  } catch (cause) {
    notify.error(t("chat:slashCommands.goalControlFailed"), { id: "chat-goal-control-error", cause });
    return false;
  }
}
