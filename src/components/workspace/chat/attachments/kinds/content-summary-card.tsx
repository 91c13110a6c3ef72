import { MessagesSquare } from "lucide-react";
import { laterComponent } from "#src/hooks/later-module.ts";
import { selectCurrentAgent, selectShownDevice, useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { type ContentSummaryCard as SummaryCard, cardOf } from "#src/utils/chat-text/produced-files-view.ts";
import { ChatCard } from "../../../chat-content/card/chat-card.tsx";
import { DelegationSummary } from "../delegation/delegation-summary.tsx";
import { AttachmentFallback } from "../fallback.tsx";
import type { AttachmentRendererProps } from "../renderer.ts";

/** What came of a turn beside its text. */
export function ContentSummaryCard({ attachment, convId, turnId }: AttachmentRendererProps) {
  const card = cardOf(attachment);
  if (card?.kind !== "content.summary") return <AttachmentFallback attachment={attachment} />;
  if (card.refs.some(({ kind }) => kind === "channel")) return <ChannelStatusSummary card={card} convId={convId} />;
  return <DelegationSummary card={card} convId={convId} turnId={turnId} />;
}

const Messengers = laterComponent(
  async () => (await import("#src/components/workspace/im-channel/chat/status-list-card.tsx")).IMStatusListCard,
);

/** The messengers on which the agent of the conversation can be reached. */
function ChannelStatusSummary({ card, convId }: { card: SummaryCard; convId: string }) {
  const deviceSn = useWorkspaceStore(selectShownDevice);
  const agent = useWorkspaceStore(selectCurrentAgent);
  if (!agent || !deviceSn) return <ToldMessengers card={card} />;
  return <Messengers title={card.title} deviceSn={deviceSn} agent={agent} conversationId={convId} />;
}

/** What the agent has told of them, where nothing can be done about them. */
const ToldMessengers = ({ card: { title, lines, refs } }: { card: SummaryCard }) => (
  <ChatCard testId="channel-status-summary" icon={<MessagesSquare size={16} strokeWidth={1.75} />} title={title}>
    <ul className="grid grid-cols-1 gap-1.5">
      {[...lines, ...refs.flatMap(({ kind, name }) => (kind === "channel" ? name : []))].map((line, at) => (
        <li key={`${at} ${line}`} className="truncate" title={line}>
          {line}
        </li>
      ))}
    </ul>
  </ChatCard>
);
