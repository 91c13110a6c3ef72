import type { ChatAttachment } from "#src/utils/chat/timeline/records.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { cardOf, hasVisibleContentMedia } from "#src/utils/chat-text/produced-files-view.ts";
import { ChannelConnectCard, ConnectorConnectCard } from "../../connectors/connect-card/index.ts";
import { connectionTargets } from "./connection-targets.ts";
import { isAttachmentHidden } from "./dismissal.ts";
import * as kinds from "./kinds/index.ts";
import { hasNoticeContent, NOTICE_KIND } from "./notice.ts";
import { memoryItemsOf } from "./payload.ts";
import { agentTemplateRecommendationOf, artifactRecommendationOf } from "./recommendations.ts";
import type { AttachmentRenderer } from "./renderer.ts";

const connection = (Component: AttachmentRenderer["Component"]): AttachmentRenderer => ({
  Component,
  isVisible: (attachment) => connectionTargets(attachment).length > 0,
});

const hasFallback = ({ fallbackText }: ChatAttachment) => Boolean(fallbackText?.trim());

/** How each kind is drawn, by its name and version. Other features add their cards here. */
const renderers: Readonly<Record<string, AttachmentRenderer>> = {
  "memory.citations 1": {
    Component: kinds.MemoryCitationsRow,
    isVisible: (attachment) => memoryItemsOf(attachment).length > 0,
  },
  "memory.saved 1": {
    Component: kinds.MemorySavedRow,
    isVisible: (attachment) => memoryItemsOf(attachment).length > 0,
  },
  "agent-template.recommendation 1": {
    Component: kinds.AgentTemplateRecommendationCard,
    isVisible: (attachment) => agentTemplateRecommendationOf(attachment) !== undefined,
  },
  "artifact.recommendation 1": {
    Component: kinds.ArtifactRecommendationCard,
    isVisible: (attachment) => artifactRecommendationOf(attachment) !== undefined,
  },
  [`${NOTICE_KIND} 1`]: {
    Component: kinds.InteractiveNoticeCard,
    isVisible: (attachment, { suppressNoticeActions }) => hasNoticeContent(attachment, suppressNoticeActions),
  },
  "connector.connect 1": connection(ConnectorConnectCard),
  "connector.connect 2": connection(ConnectorConnectCard),
  "channel.connect 1": connection(ChannelConnectCard),
  "content.media 1": {
    Component: kinds.ContentMediaCard,
    isVisible(attachment) {
      const media = cardOf(attachment);
      if (media?.kind !== "content.media") return hasFallback(attachment);
      return media.source !== "produced" && hasVisibleContentMedia(media);
    },
  },
  "content.summary 1": {
    Component: kinds.ContentSummaryCard,
    isVisible: (attachment) => cardOf(attachment) !== undefined || hasFallback(attachment),
  },
};

export const resolveAttachmentRenderer = ({ kind, v }: ChatAttachment): AttachmentRenderer | undefined => {
  const name = `${kind} ${v}`;
  return Object.hasOwn(renderers, name) ? renderers[name] : undefined;
};

/** Whether the slot shows anything for this attachment. */
export function rendersAttachmentInSlot(
  attachment: ChatAttachment,
  suppressNoticeActions = false,
  convId = "",
  boundChannelKinds: ReadonlySet<string> = new Set(),
): boolean {
  const renderer = resolveAttachmentRenderer(attachment);
  if (!renderer) return hasFallback(attachment);
  const { currentAgentId } = useWorkspaceStore.getState();
  const context = { suppressNoticeActions, currentAgentId, boundChannelKinds };
  if (isAttachmentHidden(attachment, convId) && !renderer.isVisibleWhenDismissed?.(attachment, context)) return false;
  return renderer.isVisible?.(attachment, context) ?? true;
}
