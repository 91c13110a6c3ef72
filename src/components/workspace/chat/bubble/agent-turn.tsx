import { type KeyboardEvent, type PointerEvent, type ReactNode, useEffect, useId, useMemo } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useToday } from "#src/hooks/use-today.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { bodyText } from "#src/utils/chat/timeline/body.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { isTerminal } from "#src/utils/chat/timeline/status-rank.ts";
import { turnClockOf, turnDurationView } from "#src/utils/chat/timeline/views/duration.ts";
import { foldTurn } from "#src/utils/chat/timeline/views/fold.ts";
import { retryStatusView } from "#src/utils/chat/timeline/views/retry.ts";
import { isReplyRow, timelineRowsView } from "#src/utils/chat/timeline/views/rows.ts";
import { workingFeedbackView } from "#src/utils/chat/timeline/views/working.ts";
import { useChatDisclosure } from "#src/stores/chat/view-state/disclosure.ts";
import { chatDisclosureTurnKey } from "#src/stores/chat/view-state/turn-key.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { producedFilesView } from "#src/utils/chat-text/produced-files-view.ts";
import { eachFileOnce, reportedFiles } from "#src/utils/chat-text/reported-files.ts";
import { ConversationContext, ProducedLinksContext } from "../../chat-content/markdown/surroundings.ts";
import { ChatUxPaintMarker } from "../motion/paint-marker.tsx";
import { ItemTimeline } from "../timeline/item-timeline.tsx";
import { StreamingBodyMarkdown, StreamingInlineThinking } from "../timeline/streaming-body.tsx";
import type { TurnSurroundings } from "../timeline/surroundings.ts";
import { EmptyAnswer, isEmptyAnswer } from "./empty-answer.tsx";
import { MessageActions } from "./message-actions.tsx";
import { MessageCards } from "./message-cards.tsx";
import { withFailureCard } from "./plain-failure.ts";
import { AnsweredQuestions, HostMessage } from "./questions/questions.tsx";
import { Said } from "./said.tsx";
import { ScheduledTasks } from "./scheduled-task.tsx";
import { useMessageContext } from "./surroundings.ts";
import { answerText, hasHostBody } from "./turn-body.ts";
import { messageHasPublicTurnSurface } from "./turn-status/turn-surface.ts";
import { useAnswerAgain } from "./use-answer-again.ts";
import { useIsLatest } from "./use-is-latest.ts";
import { useQuote } from "./use-quote.ts";
import { useToolMedia } from "./use-tool-media.tsx";
import { WorkLine } from "./work-line.tsx";

const renderReply = (message: Message): ReactNode => (
  <>
    <AnsweredQuestions answer={message} />
    <div className="-mr-(--column-inset) py-2">
      <Said message={message} />
    </div>
  </>
);

type AgentTurnProps = { message: Message; replies: readonly Message[] };

/** What an agent did and said in one turn. */
export function AgentTurn({ message: stored, replies }: AgentTurnProps) {
  const { t } = useTranslation("chat");
  const { agentId, conversationId: sessionId, scope } = useMessageContext();
  const agentName = useWorkspaceStore(({ agents }) => agents.find(({ id }) => id === agentId)?.name);
  const ownsActiveTurn = useChatStore(
    ({ turnIdBySession }) => stored.turnId !== undefined && turnIdBySession.get(sessionId ?? "") === stored.turnId,
  );
  const message = useMemo(() => withFailureCard(retryStatusView(stored, ownsActiveTurn)), [stored, ownsActiveTurn]);
  const { id: messageId, turnId, activities } = message;
  const terminal = isTerminal(message);
  const turnKey = chatDisclosureTurnKey(message);
  const disclosure = useChatDisclosure(scope, turnKey, "turn", !terminal);
  const hasStreamed = useChatStore(({ streamingByMsgId }) => Boolean(streamingByMsgId[messageId]?.trim()));

  const hostText = message.content || message.streamingContent || "";
  // The card says why it failed; some devices say the same as the answer.
  const isOnlyError = hostText.trim() === message.errorRecovery?.reason;
  const hostBody = hasHostBody(message) && !isOnlyError && (hasStreamed || hostText.trim() !== "");
  const { aborted: stopped } = message;
  const model = useMemo(
    () => timelineRowsView({ hostBody, replies, stopped }, activities),
    [hostBody, replies, stopped, activities],
  );
  const told = terminal ? bodyText(message) : "";
  const files = useMemo(
    () => eachFileOnce([...producedFilesView(message.chatAttachments), ...reportedFiles(told)]),
    [message.chatAttachments, told],
  );
  const softReveal = useMemo(() => ({ scope: turnKey, active: !terminal }), [turnKey, terminal]);
  const { placedIds, renderMedia } = useToolMedia(message.chatAttachments, model, disclosure.expanded);
  const turn: TurnSurroundings = useMemo(
    () => ({ terminal, messageId, turnKey, scope, turnId, sessionId, agentId, softReveal, renderReply, renderMedia }),
    [terminal, messageId, turnKey, scope, turnId, sessionId, agentId, softReveal, renderMedia],
  );

  const lacksSteps = terminal && disclosure.expanded && message.activitiesTruncated === true;
  useEffect(() => {
    if (lacksSteps && sessionId && turnId) void useChatStore.getState().loadTurnActivities(sessionId, turnId);
  }, [lacksSteps, sessionId, turnId]);

  const region = useId();
  const isPublic = hostBody || model.rows.length > 0 || messageHasPublicTurnSurface(message);
  const hidesSteps = foldTurn(model.rows, terminal, true, true).hidden.some((row) => !isReplyRow(row));
  const canFold = isPublic && (hidesSteps || message.activitiesTruncated === true);
  const isWaiting = Boolean(message.awaitingApproval ?? message.awaitingClarify);
  const feedback = terminal || isWaiting ? undefined : workingFeedbackView("rows", model, hostBody);
  const toggle = () => {
    const { highlightMessageId, clearHighlight } = useChatStore.getState();
    if (disclosure.expanded && highlightMessageId === messageId) clearHighlight();
    disclosure.setExpanded(!disclosure.expanded);
  };
  const clock = useMemo(() => turnClockOf(message, replies), [message, replies]);
  const isRunning = !terminal && !isWaiting;
  // "Took 0s" says nothing.
  const hasHeading = isRunning || canFold || stopped || (turnDurationView(clock, 0).ms ?? 0) >= 1000;

  return (
    <article aria-label={agentName} className="group/agent px-(--column-inset) pb-6" aria-busy={!terminal}>
      {hasHeading && (
        <WorkLine
          clock={clock}
          phase={isPublic ? "worked" : "working"}
          isStopped={terminal && stopped === true}
          isWorking={isRunning}
          isLit={feedback?.kind === "turn-head"}
          fold={canFold ? { expanded: disclosure.expanded, controls: region, onToggle: toggle } : undefined}
          marker={
            isPublic ? undefined : (
              <ChatUxPaintMarker kind="confirmed_thinking_paint" turnId={turnId} sessionId={sessionId} />
            )
          }
        />
      )}
      <div className="-mx-(--column-inset) grid grid-cols-1 gap-2 not-empty:pt-1 not-empty:pb-2">
        <ScheduledTasks message={message} place="above" />
      </div>
      <HostMessage value={message}>
        <ProducedLinksContext value={files}>
          <ConversationContext value={sessionId ?? undefined}>
            <InspectedRegion id={region} protect={(reason) => disclosure.protect(reason)}>
              <ItemTimeline
                model={model}
                expanded={disclosure.expanded}
                hostText={hostText}
                feedback={feedback}
                turn={turn}
              />
              {hostBody && (
                <>
                  <StreamingInlineThinking messageId={messageId} fallback={hostText} softReveal={softReveal} />
                  <StreamingBodyMarkdown
                    messageId={messageId}
                    fallback={hostText}
                    streaming={isRunning}
                    agentId={agentId}
                    softReveal={softReveal}
                    paintMarker={
                      <ChatUxPaintMarker kind="answer" turnId={turnId} sessionId={sessionId} actualAnswerText />
                    }
                  />
                </>
              )}
            </InspectedRegion>
          </ConversationContext>
        </ProducedLinksContext>
      </HostMessage>
      {terminal && stopped && hostBody && <p className="pb-2 text-footnote text-tertiary">{t("bubble.breaksOff")}</p>}
      <MessageCards message={message} inside={replies} files={files} placedIds={placedIds} />
      {terminal &&
        (isEmptyAnswer(message, model, sessionId ?? "") ? (
          <EmptyAnswer message={message} />
        ) : (
          <AnswerActions message={message} />
        ))}
    </article>
  );
}

const INSPECTING_KEYS = new Set(["Tab", "Enter", " ", "ArrowDown", "ArrowUp", "PageDown", "PageUp", "Home", "End"]);

type InspectedRegionProps = { id: string; protect: (reason: string) => void; children: ReactNode };

/** Whoever reads in the steps of a turn, or marks text there, keeps them open when the turn ends. */
function InspectedRegion({ id, protect, children }: InspectedRegionProps) {
  const onKeyDownCapture = ({ key }: KeyboardEvent) => {
    if (INSPECTING_KEYS.has(key)) protect("focus");
  };
  const onPointerUpCapture = ({ currentTarget }: PointerEvent<HTMLElement>) => {
    const selection = getSelection();
    if (!selection || selection.isCollapsed || !selection.toString().trim()) return;
    if (currentTarget.contains(selection.anchorNode) && currentTarget.contains(selection.focusNode))
      protect("selection");
  };
  return (
    <div id={id} onKeyDownCapture={onKeyDownCapture} onPointerUpCapture={onPointerUpCapture}>
      {children}
    </div>
  );
}

const ON_HOVER = "shown-near transition-opacity group-focus-within/agent:opacity-100 group-hover/agent:opacity-100";

function AnswerActions({ message }: { message: Message }) {
  const today = useToday();
  const text = answerText(message);
  const quote = useQuote(message, text);
  const at = message.turnFinishedAt ?? Date.parse(message.createdAt);
  const answerAgain = useAnswerAgain(message);
  const isLatest = useIsLatest(message);
  if (message.errorRecovery || !(text.trim() || answerAgain)) return null;
  return (
    <div className={cn(!isLatest && ON_HOVER)}>
      <MessageActions
        onQuote={quote}
        content={text}
        isAgent
        onRegenerate={answerAgain && (() => void answerAgain())}
        time={{ at, asOf: today }}
      />
    </div>
  );
}
