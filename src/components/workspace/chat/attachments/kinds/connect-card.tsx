import { Plug } from "lucide-react";
import { useTranslation } from "#src/i18n/chat.ts";
import { ChatCard } from "../../../chat-content/card/chat-card.tsx";
import { connectionTargets } from "../connection-targets.ts";
import { useAttachmentDismiss } from "../dismissal.ts";
import { attachmentActionSpec } from "../payload.ts";
import type { AttachmentRendererProps } from "../renderer.ts";

/** "google_calendar" reads "Google calendar". */
const readable = (target: string) => {
  const words = target.replace(/[_-]+/g, " ").trim();
  return words.charAt(0).toUpperCase() + words.slice(1);
};

/** What the agent would like to be connected with. It can't be set up from here yet, and the card says so. */
export function ConnectCard({ attachment, convId }: Pick<AttachmentRendererProps, "attachment" | "convId">) {
  const { t } = useTranslation(["chat", "common"]);
  const { hidden, dismiss } = useAttachmentDismiss(attachment, convId);
  const targets = connectionTargets(attachment);
  if (hidden || targets.length === 0) return null;
  const close = attachmentActionSpec(attachment, "dismiss");
  return (
    <ChatCard
      testId="connect-card"
      icon={<Plug size={16} strokeWidth={1.75} />}
      title={targets.map(readable).join(", ")}
      {...(close.available && {
        dismissAction: { label: t("common:close"), onClick: dismiss, disabled: close.disabled },
      })}
    >
      {attachment.fallbackText && <p className="wrap-anywhere">{attachment.fallbackText}</p>}
      <p className="text-footnote text-tertiary">{t("chat:attachment.connect.toCome")}</p>
    </ChatCard>
  );
}
