import { useMemo } from "react";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { inLanguageOfNow } from "#src/utils/chat/converters/errors/index.ts";
import { bodyText } from "#src/utils/chat/timeline/body.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { isTerminal } from "#src/utils/chat/timeline/status-rank.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { parseConnectorSetupDraft } from "#src/utils/chat-text/connector-setup-draft.ts";
import type { ProducedFile } from "#src/utils/chat-text/produced-files-view.ts";
import { ProducedFilesList } from "../../chat-content/produced-files/produced-files-list.tsx";
import { EnrollmentCards, mayAskForHardware } from "../../connectors/enrollment/enrollment-card.tsx";
import { ConnectorGuideCard } from "../../connectors/guide-card.tsx";
import { AttachmentSlot } from "../attachments/attachment-slot.tsx";
import { DelegationSummaryCard } from "../attachments/delegation/delegation-summary-card.tsx";
import { hasRenderableNotice } from "../attachments/notice.ts";
import { AsyncTaskCard } from "../cards/async-task-card.tsx";
import { CanvasPreview } from "../cards/canvas-preview.tsx";
import * as read from "../cards/card-data.ts";
import { CreditGateCard, isOutOfCredits } from "../cards/credit-gate-card.tsx";
import { ErrorRecoveryCard } from "../cards/error-recovery-card.tsx";
import { FileReferenceLink } from "../cards/file-reference-link.tsx";
import { SubTaskIndicator } from "../cards/sub-task-indicator.tsx";
import { TodoListCard } from "../cards/todo-list-card.tsx";
import { CutOff } from "./cut-off.tsx";
import { MessageInboundMedia } from "./pictures/inbound-media.tsx";
import { InlineImageArtifacts } from "./pictures/inline-image-artifacts.tsx";
import { OpenQuestions } from "./questions/questions.tsx";
import { ProposedTasks } from "./proposed-task.tsx";
import { type ReplyPath, replyPath } from "./questions/reply-path.ts";
import { RecommendationReply } from "./recommendation-reply.tsx";
import { ScheduledTasks } from "./scheduled-task.tsx";
import { useMessageContext } from "./surroundings.ts";
import { hasUnseenProposal, UnseenProposal } from "./unseen-proposal.tsx";
import { useAnswerAgain } from "./use-answer-again.ts";
import { useIsLatest } from "./use-is-latest.ts";

const ProposalCard = laterComponent(
  async () => (await import("../../connectors/proposal/proposal-card.tsx")).ProposalCard,
);

type MessageCardsProps = {
  message: Message;
  /** What the user said within the turn. */
  inside: readonly Message[];
  files: ProducedFile[];
  /** Attachments that stand beside a step. */
  placedIds: ReadonlySet<string>;
};

/** What a reply carries beside its text. Boxes hang out, so that their words stand on the text's left edge. */
export function MessageCards({ message, inside, files, placedIds }: MessageCardsProps) {
  const surroundings = useMessageContext();
  const { agentId, conversationId } = surroundings;
  const replies = useMemo(() => replyPath(message, surroundings), [message, surroundings]);
  const terminal = isTerminal(message);
  const { todoList, errorRecovery, media, delegationSummary: summary } = message;
  const produced = useMemo(() => new Set(files.map(({ path }) => path)), [files]);
  const task = read.asyncTask(message.asyncTask);
  const subTasks = read.subTasks(message.subTasks);
  const canvas = read.canvasPreview(message.canvasPreview);
  const references = read.fileReferences(message.fileReferences);
  return (
    <div className="-mx-(--column-inset) grid grid-cols-1 gap-3 not-empty:py-2">
      <ScheduledTasks message={message} place="below" />
      <ProposedTasks message={message} />
      {/* While the agent is at it, the list stands above the composer, where no text pushes it away. */}
      {terminal && todoList && todoList.items.length > 0 && (
        <TodoListCard data={todoList} interrupted={message.aborted} settled />
      )}
      {task && <AsyncTaskCard data={task} />}
      {subTasks && subTasks.length > 0 && <SubTaskIndicator subTasks={subTasks} />}
      {canvas && <CanvasPreview data={canvas} />}
      {media && (
        <div className="px-(--column-inset) empty:hidden">
          <MessageInboundMedia media={media} align="left" />
        </div>
      )}
      <InlineImageArtifacts
        content={bodyText(message)}
        messageId={message.id}
        agentId={agentId}
        excludedPaths={produced}
      />
      {references && <FileReferenceLink references={references} />}
      {files.length > 0 && <ProducedFilesList files={files} />}
      {summary && conversationId && (
        <DelegationSummaryCard data={summary} agentId={agentId} sessionId={conversationId} turnId={message.turnId} />
      )}
      {message.chatAttachments && <Attachments message={message} placedIds={placedIds} />}
      {terminal && <ConnectorHelp message={message} replies={replies} />}
      <OpenQuestions message={message} inside={inside} replies={replies} />
      {message.isCutOff && <CutOff message={message} replies={replies} />}
      {terminal && <RecommendationReply message={message} replies={replies} />}
      {terminal && (hasUnseenProposal(bodyText(message)) || read.hasUnreadCard(message)) && <UnseenProposal />}
      {errorRecovery && !message.aborted && !hasRenderableNotice(message, errorRecovery.code) && (
        <Recovery message={message} />
      )}
    </div>
  );
}

/** What would let the agent use services and things that it can't use yet. */
function ConnectorHelp({ message, replies }: { message: Message; replies: ReplyPath }) {
  const { agentId, conversationId } = useMessageContext();
  const text = bodyText(message);
  const proposal = useMemo(() => parseConnectorSetupDraft(text), [text]);
  const agentName = useWorkspaceStore(({ agents }) => agents.find(({ id }) => id === agentId)?.name);
  return (
    <>
      <ConnectorGuideCard
        message={message}
        agentId={agentId}
        agentName={agentName ?? agentId}
        convId={conversationId}
        say={(answer) => replies.sendAgentReply(answer)}
      />
      {conversationId && mayAskForHardware(text) && (
        <EnrollmentCards text={text} agentId={agentId} sessionId={conversationId} />
      )}
      {proposal && conversationId && (
        <ProposalCard
          draft={proposal}
          agentId={agentId}
          sessionId={conversationId}
          cardKey={message.turnId ?? message.id}
        />
      )}
    </>
  );
}

function Attachments({ message, placedIds }: Pick<MessageCardsProps, "message" | "placedIds">) {
  const { conversationId, entryId, onErrorRecoveryAction } = useMessageContext();
  return (
    <AttachmentSlot
      message={message}
      convId={conversationId ?? ""}
      entryId={entryId}
      onNoticeAction={onErrorRecoveryAction}
      onRetry={useAnswerAgain(message)}
      excludeIds={placedIds}
    />
  );
}

function Recovery({ message }: { message: Message }) {
  const { canRecover, conversationId, onErrorRecoveryAction } = useMessageContext();
  // Once the conversation has gone on, an old failure asks for nothing. Without credits none goes on.
  const isLatest = useIsLatest(message);
  useTranslation(["chat", "notice"]);
  const recovery = inLanguageOfNow(message.errorRecovery!);
  const { cta } = recovery;
  const tryAgain = useAnswerAgain(message);
  const onAction =
    (isLatest || isOutOfCredits(recovery)) && cta && canRecover?.(cta.kind)
      ? () => onErrorRecoveryAction?.(cta.kind, cta.label, message.id)
      : undefined;
  if (isOutOfCredits(recovery)) {
    const failed = ["message", conversationId, message.turnId ?? message.id].join(" ");
    return <CreditGateCard recovery={recovery} onAction={onAction} onRetry={tryAgain} exposureKey={failed} />;
  }
  return (
    <ErrorRecoveryCard
      recovery={recovery}
      onAction={onAction}
      onRetry={recovery.errorType === "unrecoverable" || !tryAgain ? undefined : () => void tryAgain()}
    />
  );
}
