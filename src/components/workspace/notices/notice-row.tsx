import { Trash2 } from "lucide-react";
import { useId } from "react";
import type { ServerNotification } from "#shared/notifications/server-notification.ts";
import { notificationDisplayName } from "#shared/notifications/texts.ts";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { useTranslation } from "#src/i18n/profile.ts";
import { listedNotificationCopy } from "#src/services/notifications/copy/index.ts";
import { notificationSourceText } from "#src/services/notifications/source-text.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { formatNotificationTime } from "./rows.ts";

const CATEGORIES = [
  "system",
  "agent",
  "meeting",
  "calendar",
  "camera",
  "connector",
  "device",
  "account",
  "billing",
  "app",
  "store",
] as const;

type NoticeProps = {
  notice: ServerNotification;
  onOpen: (notice: ServerNotification) => void;
  onDelete: (notice: ServerNotification) => void;
};

/** One notice: pressing it leads to what it is about. */
export function NotificationListItem({ notice, onOpen, onDelete }: NoticeProps) {
  const { t } = useTranslation("profile");
  const unread = useId();
  const copy = listedNotificationCopy(notice);
  const { body } = copy;
  const agentId = notice.target?.agent_id ?? notice.agent_id;
  const agent = useWorkspaceStore(({ agents }) => agents.find(({ id }) => id === agentId)?.name);
  const { template_key: template, template_params: told } = notice;
  const isAnswer = template === "notification.agent.taskDone" && !(Number(told?.["failed"]) > 0);
  const title = agent && isAnswer ? t("notifications.templates.taskDone.named", { agent }) : copy.title;
  const { category, severity, created_at: createdAt, read_at: readAt } = notice;
  const known = CATEGORIES.find((one) => one === category);
  const label = known ? t(`notifications.categories.${known}`) : notificationDisplayName(category, 24);
  const isAlarming = severity === "critical" || severity === "warning";
  return (
    <div className="group relative">
      <button
        type="button"
        aria-label={title}
        aria-describedby={readAt ? undefined : unread}
        data-notice=""
        className="block w-full cursor-pointer rounded-[10px] py-2.5 pr-10 pl-7 text-left -outline-offset-3 group-hover:bg-fill focus-visible:bg-fill"
        onClick={() => onOpen(notice)}
      >
        {!readAt && (
          <span
            id={unread}
            className={cn("absolute top-[17px] left-3 size-1.5 rounded-full", isAlarming ? "bg-error" : "bg-info")}
          >
            <span className="sr-only">{t("notifications.unread")}</span>
          </span>
        )}
        <span
          dir="auto"
          className={cn("block truncate text-small", readAt ? "text-secondary" : "font-medium text-primary")}
        >
          {title}
        </span>
        {body && (
          <span dir="auto" className="line-clamp-2 text-footnote text-secondary">
            {body}
          </span>
        )}
        <span className="mt-0.5 block truncate text-caption text-tertiary">
          {[label, notificationSourceText(notice), formatNotificationTime(createdAt)].filter(Boolean).join(" · ")}
        </span>
      </button>
      <IconTooltipButton
        label={`${t("notifications.delete")}: ${title}`}
        className="absolute top-1.5 right-1.5 grid size-8 cursor-pointer place-items-center rounded-control text-secondary shown-near group-hover:opacity-100 hover:bg-fill-active focus-visible:opacity-100"
        onClick={() => onDelete(notice)}
      >
        <Trash2 className="size-4" strokeWidth={1.75} aria-hidden />
      </IconTooltipButton>
    </div>
  );
}
