import { type NotificationCopy, resolveNotificationTemplate } from "#src/services/notifications/copy/index.ts";
import type { AgentTurnNotice } from "./agent-turns.ts";

/** What the page itself says of an agent's work, before the cloud does. */
export const turnCopy = ({ kind, outcome, words }: AgentTurnNotice): NotificationCopy =>
  kind === "agent.cron"
    ? { ...resolveNotificationTemplate("notification.agent.cron", {}), ...(words && { title: words }) }
    : resolveNotificationTemplate("notification.agent.taskDone", outcome === "failed" ? { failed: 1 } : {});
