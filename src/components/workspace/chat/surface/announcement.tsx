import { Info, X } from "lucide-react";
import { useState } from "react";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import type { Agent } from "#src/stores/workspace/index.ts";
import { storage } from "#src/utils/storage/index.ts";

type Announcement = { bannerKey: string; message: string };

/** What the user should know of an agent that works, but not wholly. */
export function useCloneBootstrapAnnouncement(agent: Agent | undefined): Announcement | undefined {
  const { t } = useTranslation("chat");
  // An agent without a template has no set-up that could fail.
  if (!agent?.clonePackageId) return undefined;
  const { bootstrapStatus, bootstrapError = "" } = agent;
  if (bootstrapStatus !== "failed" && bootstrapStatus !== "skipped") return undefined;
  const reason = bootstrapStatus === "failed" && bootstrapError.trim();
  return {
    bannerKey: `clone_bootstrap_${bootstrapStatus}`,
    message: reason ? t("cloneBootstrap.notReadyWithReason", { reason }) : t("cloneBootstrap.notReady"),
  };
}

const dismissalKey = (agentId: string, bannerKey: string) =>
  `morvane_chat_dismiss:${JSON.stringify([agentId, bannerKey])}`;

type ChatAnnouncementBannerProps = Announcement & { agentId: string; onDismiss?: () => void };

/** Stands above the conversation until it is closed, and then never again for this agent. */
export function ChatAnnouncementBanner({ agentId, bannerKey, message, onDismiss }: ChatAnnouncementBannerProps) {
  const { t } = useTranslation();
  const key = dismissalKey(agentId, bannerKey);
  const [closed, setClosed] = useState<string>();
  if (closed === key || storage.contains(key)) return null;
  const close = () => {
    setClosed(key);
    storage.keep(key, "1");
    onDismiss?.();
  };
  return (
    <div
      role="status"
      className="flex min-h-10 shrink-0 items-center gap-2.5 bg-info-soft py-1.5 pr-2 pl-6 text-footnote text-info"
    >
      <Info className="size-4 shrink-0" strokeWidth={1.75} aria-hidden />
      <span className="min-w-0 flex-1 wrap-anywhere">{message}</span>
      <IconTooltipButton
        label={t("close")}
        className="grid size-7 shrink-0 cursor-pointer place-items-center rounded-control hover:bg-fill"
        onClick={close}
      >
        <X className="size-4" strokeWidth={1.75} aria-hidden />
      </IconTooltipButton>
    </div>
  );
}
