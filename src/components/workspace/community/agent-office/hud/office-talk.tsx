import { TriangleAlert } from "lucide-react";
import { useEffect, useEffectEvent, useMemo, useRef } from "react";
import { Mark } from "#src/components/ui/mark.tsx";
import { MarkdownContent, ProducedFiles } from "#src/components/workspace/chat-content/index.ts";
import { getComposerText, setComposerText } from "#src/components/workspace/chat/composer/composer-text.ts";
import { ConnectorGuideCard } from "#src/components/workspace/connectors/guide-card.tsx";
import { useTranslation as useChatTexts } from "#src/i18n/chat.ts";
import { useTranslation } from "#src/i18n/community.ts";
import { mergeFailedSendDraft } from "#src/utils/chat/composer-keys.ts";
import { useConnectorsRequest } from "#src/stores/chat/connectors/drawer.ts";
import { inLanguageOfNow } from "#src/utils/chat/converters/errors/index.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { cleanTimelineText } from "#src/utils/chat-text/clean-timeline-text.ts";
import { producedFilesView } from "#src/utils/chat-text/produced-files-view.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import type { OfficeReplyLine } from "../history/replies.ts";
import { useOfficeReplyHistory } from "../history/use-reply-history.ts";
import { officeStateText } from "../state-text.ts";
import { WITHDRAWN } from "../talk/chat-gateway.ts";
import { useOfficeTalk } from "../talk/talks.ts";
import { useQuestion } from "../talk/use-question.ts";
import type { OfficeAgentWork } from "../jobs/projection.ts";
import { OfficeComposer } from "./office-composer.tsx";
import { OfficeQuestion } from "./office-question.tsx";
import { OfficeStateSign } from "./state-sign.tsx";

const WHY_NOT: Partial<Record<string, "failed" | "withdrawn">> = { "turn-failed": "failed", [WITHDRAWN]: "withdrawn" };

interface OfficeTalkProps {
  agent: OfficeAgent;
  work: OfficeAgentWork | undefined;
  draftKey: string | undefined;
  isWritingHere: boolean;
  onWrite: () => void;
  onOpenChat: (agentId: string, conversationId?: string) => void;
}
/** What was said with one agent, with all that its replies have brought, and the place to answer. */
export function OfficeTalk({ agent, work, draftKey, isWritingHere, onWrite, onOpenChat }: OfficeTalkProps) {
  const { t } = useTranslation("community");
  const { lines, isLoading } = useOfficeReplyHistory(agent);
  const { feedback, reply, send, stop, edited } = useOfficeTalk(agent.id);
  const isRunning = feedback.phase === "sending" || feedback.phase === "cancelling";
  // The chat brings the same words when the turn has ended; until then they grow here.
  const isKnown = reply !== undefined && lines.some((line) => line.role === "agent" && line.turnId === reply.turnId);
  const latest = lines.at(-1);
  const text = isKnown ? undefined : reply?.text;
  const growing = useMemo(() => text && cleanTimelineText(text, true).trim(), [text]);
  const list = useRef<HTMLDivElement>(null);
  const isAtEnd = useRef(true);
  const lastTop = useRef(0);
  const content = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Who reads further up isn't pulled away.
    const observer = new ResizeObserver(() => {
      if (isAtEnd.current) list.current?.scrollTo({ top: list.current.scrollHeight });
    });
    observer.observe(content.current!);
    observer.observe(list.current!);
    return () => observer.disconnect();
  }, []);

  const note =
    feedback.phase === "error" && !latest?.brought?.message.errorRecovery
      ? t(`office.window.${WHY_NOT[feedback.errorCode] ?? "notSent"}`)
      : feedback.phase === "cancelled"
        ? t("office.window.stopped")
        : undefined;
  const askingIn = useQuestion(agent.id);
  const answer = (text: string, questionItemId: string) => {
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const settle = (isAccepted: boolean) => () => resolve(isAccepted);
    void send({
      text,
      attachments: [],
      answers: askingIn,
      questionItemId,
      onAccepted: settle(true),
      onReturned: settle(false),
    });
    return promise;
  };
  const giveBack = (text: string) =>
    draftKey && setComposerText(draftKey, mergeFailedSendDraft(getComposerText(draftKey), text));
  return (
    <>
      <div
        ref={list}
        role="region"
        aria-label={t("office.window.said")}
        className="min-h-24 flex-1 overflow-y-auto px-7 pb-2 text-body"
        onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
          const isUp = scrollTop < lastTop.current;
          lastTop.current = scrollTop;
          // More may have come since the list was scrolled to its end: only going up leaves it.
          isAtEnd.current = scrollTop + clientHeight > scrollHeight - 24 || (isAtEnd.current && !isUp);
        }}
      >
        <div ref={content} className="flex flex-col gap-4">
          {lines.length === 0 && !growing && (
            <p className="text-small text-tertiary">
              {t(isLoading ? "office.window.loading" : "office.window.empty", { name: agent.name })}
            </p>
          )}
          {lines.map((line) => (
            <Line key={line.id} line={line} agent={agent} />
          ))}
          {growing && (
            <article aria-label={agent.name} aria-busy>
              <MarkdownContent content={growing} streaming agentId={agent.id} typography="chat" />
            </article>
          )}
          {latest?.role === "agent" && latest.brought && !isRunning && (
            <MissingConnection
              {...latest.brought}
              agent={agent}
              say={(text) =>
                send({
                  text,
                  attachments: [],
                  answers: latest.brought?.conversationId,
                  onAccepted: () => undefined,
                  onReturned: giveBack,
                })
              }
              onOpenChat={onOpenChat}
            />
          )}
          {askingIn && <OfficeQuestion agentId={agent.id} conversationId={askingIn} onAnswer={answer} />}
          {work?.status === "running" && (
            <p className="flex items-center gap-2.5 text-small">
              <Mark state="working" />
              <span className="min-w-0 flex-1 truncate text-secondary">
                {work.currentStep ?? officeStateText(t, agent)}
              </span>
              {work.progress && work.progress.total > 0 && (
                <span className="shrink-0 text-footnote text-tertiary tabular-nums">
                  {t("office.window.progress", { done: work.progress.completed, total: work.progress.total })}
                </span>
              )}
            </p>
          )}
          {work?.status === "attention" && (
            // Buttons say it themselves.
            <p className="flex items-center gap-2.5 text-small text-secondary peer-[:not(:empty)]/question:hidden">
              <OfficeStateSign state="clarify" />
              {officeStateText(t, agent)}
            </p>
          )}
          {note && (
            <p role="status" className="text-small text-secondary">
              {note}
            </p>
          )}
        </div>
      </div>
      {isWritingHere && draftKey ? (
        <OfficeComposer
          agent={agent}
          draftKey={draftKey}
          question={work?.question}
          isRunning={isRunning}
          isStopping={feedback.phase === "cancelling"}
          onSend={(command) => {
            isAtEnd.current = true;
            void send(command);
          }}
          onStop={stop}
          onEdit={edited}
        />
      ) : (
        <button
          type="button"
          className="m-3 h-12 shrink-0 cursor-text rounded-composer px-4 text-left text-body text-tertiary shadow-composer"
          onClick={onWrite}
        >
          {t("office.write", { name: agent.name })}
        </button>
      )}
    </>
  );
}

const MOST_FILES = 6;
function Line({ line: { role, text, brought }, agent }: { line: OfficeReplyLine; agent: OfficeAgent }) {
  const { t } = useChatTexts(["chat", "notice"]);
  if (role === "user")
    return (
      <article
        aria-label={t("bubble.you")}
        dir="auto"
        className="max-w-9/10 shrink-0 self-end rounded-bubble rounded-br-lg bg-said px-4 py-2.5 wrap-anywhere whitespace-pre-wrap"
      >
        {text}
      </article>
    );
  const { chatAttachments, errorRecovery, aborted } = brought?.message ?? {};
  const files = producedFilesView(chatAttachments).slice(0, MOST_FILES);
  return (
    <article aria-label={agent.name} className="flex shrink-0 flex-col gap-4">
      {text && (
        <div dir="auto" className="wrap-anywhere">
          <MarkdownContent content={text} agentId={agent.id} typography="chat" />
        </div>
      )}
      {files.length > 0 && <ProducedFiles files={files} />}
      {errorRecovery && !aborted && (
        <p className="flex gap-2.5 text-small wrap-anywhere">
          <TriangleAlert aria-hidden className="mt-0.5 size-4 shrink-0 text-error" strokeWidth={1.75} />
          {inLanguageOfNow(errorRecovery).reason}
        </p>
      )}
    </article>
  );
}

interface MissingConnectionProps {
  message: Message;
  conversationId: string;
  agent: OfficeAgent;
  say: (text: string) => Promise<unknown>;
  onOpenChat: (agentId: string, conversationId?: string) => void;
}
/** What an agent couldn't reach is mended here, too. Only the switches of a chat stand beside that chat. */
function MissingConnection({ message, conversationId, agent: { id, name }, say, onOpenChat }: MissingConnectionProps) {
  const openChat = useEffectEvent(() => onOpenChat(id, conversationId));
  useEffect(
    () =>
      useConnectorsRequest.subscribe((now, before) => {
        if (now.isWaiting && !before.isWaiting) openChat();
      }),
    [],
  );
  return <ConnectorGuideCard message={message} agentId={id} agentName={name} convId={conversationId} say={say} />;
}
