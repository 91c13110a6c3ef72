import { FolderOpen, MessageSquare, ToyBrick, X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { Mark } from "#src/components/ui/mark.tsx";
import { MarkdownContent, ProducedFiles } from "#src/components/workspace/chat-content/index.ts";
import { getComposerText, setComposerText } from "#src/components/workspace/chat/composer/composer-text.ts";
import { useTranslation } from "#src/i18n/community.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { mergeFailedSendDraft, newAgentDraftKey } from "#src/stores/chat/composer-keys.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { OfficeAgentAbilities } from "../abilities/abilities.tsx";
import type { OfficeAgent } from "../domain/office-agent.ts";
import type { OfficeReplyLine } from "../history/replies.ts";
import { useLatestFiles } from "../history/use-outputs.ts";
import type { TownSceneAdapter } from "../infrastructure/scene/adapter.ts";
import { useOfficeReplyHistory } from "../history/use-reply-history.ts";
import { OfficeAgentFiles } from "../history/agent-files.tsx";
import { officeStateText } from "../state-text.ts";
import { useCommandedConversation, useOfficeTalk } from "../talk/talks.ts";
import { useAgentOfficePresenceMode } from "../preferences.ts";
import { OfficeDraggableWindow } from "../windows/draggable-window.tsx";
import type { OfficeWindowPlacement } from "../windows/position.ts";
import { useOfficeDialogBehavior } from "../windows/use-dialog-behavior.ts";
import type { OfficeAgentWork } from "../work/projection.ts";
import { OfficeAgentPortrait } from "./portrait.tsx";
import { OfficeComposer } from "./office-composer.tsx";

type View = "talk" | "files" | "abilities";
const ICON_BUTTON =
  "grid size-8 shrink-0 cursor-pointer place-items-center rounded-control text-secondary transition-colors hover:bg-fill hover:text-primary aria-pressed:bg-fill aria-pressed:text-primary [&>svg]:size-4 [&>svg]:stroke-[1.75]";

export interface AgentOfficeReplyWindowProps {
  agent: OfficeAgent;
  work: OfficeAgentWork | undefined;
  placement: OfficeWindowPlacement;
  /** Somebody looks at the office. */
  isActive: boolean;
  /** Only one window has a place to write: the one that was used last. */
  isInUse: boolean;
  onUse: () => void;
  onClose: () => void;
  onOpenChat: (agentId: string, conversationId?: string) => void;
  /** The picture of the office, if there is one. */
  scene: TownSceneAdapter | null | undefined;
}
/** What was said with one agent, what it is at, what it has made, and the next sentence. */
export function AgentOfficeReplyWindow(props: AgentOfficeReplyWindowProps) {
  const { agent, work, placement, isActive, isInUse, onUse, onClose, onOpenChat, scene } = props;
  const hasPortrait = useAgentOfficePresenceMode() === "desk" && Boolean(scene);
  const { t } = useTranslation("community");
  const [view, setView] = useState<View>("talk");
  const commandedIn = useCommandedConversation(agent.id);
  const { dialogRef } = useOfficeDialogBehavior({ onClose, trapFocus: false });
  const views = [
    ["files", FolderOpen, t("office.window.files")],
    ["abilities", ToyBrick, t("office.window.abilities")],
  ] as const;
  return (
    <OfficeDraggableWindow
      role="dialog"
      aria-label={agent.name}
      tabIndex={-1}
      windowRef={dialogRef}
      placement={placement}
      snapGroup="replies"
      className={cn(
        "flex max-h-[min(560px,calc(100%-2rem))] w-93 flex-col overflow-hidden rounded-dialog bg-elevated shadow-float outline-none",
        isInUse && "z-1",
      )}
      onPointerDownCapture={onUse}
      onFocusCapture={onUse}
    >
      <div data-office-window-drag-handle="" className="shrink-0 cursor-grab touch-none active:cursor-grabbing">
        {hasPortrait && <OfficeAgentPortrait agent={agent} isActive={isActive} />}
        <div className={cn("flex items-center gap-0.5 pr-3 pl-7", hasPortrait ? "h-13" : "h-14")}>
          <h2 dir="auto" className="min-w-0 flex-1 truncate text-title font-semibold">
            {agent.name}
          </h2>
          {views.map(([name, Icon, label]) => (
            <IconTooltipButton
              key={name}
              label={label}
              aria-pressed={view === name}
              className={ICON_BUTTON}
              onClick={() => setView(view === name ? "talk" : name)}
            >
              <Icon aria-hidden />
            </IconTooltipButton>
          ))}
          <IconTooltipButton
            label={t("office.window.chat")}
            className={ICON_BUTTON}
            onClick={() => onOpenChat(agent.id, commandedIn ?? work?.conversationId)}
          >
            <MessageSquare aria-hidden />
          </IconTooltipButton>
          <IconTooltipButton
            label={t("office.window.close")}
            className={cn(ICON_BUTTON, hasPortrait && "absolute top-3 right-3 bg-elevated")}
            onClick={onClose}
          >
            <X aria-hidden />
          </IconTooltipButton>
        </div>
      </div>
      {view === "files" && <OfficeAgentFiles agentId={agent.id} />}
      {view === "abilities" && <OfficeAgentAbilities agentId={agent.id} />}
      {view === "talk" && <Talk agent={agent} work={work} isInUse={isInUse} onUse={onUse} />}
    </OfficeDraggableWindow>
  );
}

function useDraftKey(agentId: string): string | undefined {
  const account = useAuthStore(({ userInfo }) => userInfo?.sub.trim());
  const deviceSn = useConnectionStore(({ result, targetSn }) => result?.deviceSn ?? targetSn);
  return account && deviceSn ? newAgentDraftKey(account, deviceSn, agentId, "office") : undefined;
}

function Talk({
  agent,
  work,
  isInUse,
  onUse,
}: Pick<AgentOfficeReplyWindowProps, "agent" | "work" | "isInUse" | "onUse">) {
  const { t } = useTranslation("community");
  const draftKey = useDraftKey(agent.id);
  const { lines, isLoading } = useOfficeReplyHistory(agent.id);
  const { feedback, reply, send, stop, edited } = useOfficeTalk(agent.id);
  const isRunning = feedback.phase === "sending" || feedback.phase === "cancelling";
  // The chat brings the same words when the turn has ended; until then they grow here.
  const isKnown = reply !== undefined && lines.some((line) => line.role === "agent" && line.turnId === reply.turnId);
  const growing = reply && !isKnown && reply.text.trim() !== "" ? reply : undefined;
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
    feedback.phase === "error"
      ? t(feedback.errorCode === "turn-failed" ? "office.window.failed" : "office.window.notSent")
      : feedback.phase === "cancelled"
        ? t("office.window.stopped")
        : undefined;
  const giveBack = (text: string) =>
    draftKey && setComposerText(draftKey, mergeFailedSendDraft(getComposerText(draftKey), text));
  return (
    <>
      <div
        ref={list}
        role="log"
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
            <Line key={line.id} line={line} agentId={agent.id} />
          ))}
          {growing && <MarkdownContent content={growing.text} streaming agentId={agent.id} typography="chat" />}
          {work && work.producedFileCount > 0 && !isRunning && <LatestFiles agentId={agent.id} />}
          {work && (work.status === "running" || work.status === "attention") && (
            <p role="status" className="flex items-center gap-2.5 text-small">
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
          {note && (
            <p role="status" className="text-small text-secondary">
              {note}
            </p>
          )}
        </div>
      </div>
      {isInUse && draftKey ? (
        <OfficeComposer
          agent={agent}
          draftKey={draftKey}
          isRunning={isRunning}
          isStopping={feedback.phase === "cancelling"}
          onSend={(text, attachments, onAccepted) => {
            isAtEnd.current = true;
            void send({ text, attachments, onAccepted, onReturned: giveBack });
          }}
          onStop={stop}
          onEdit={edited}
        />
      ) : (
        <button
          type="button"
          className="m-3 h-12 cursor-text rounded-composer px-4 text-left text-body text-tertiary shadow-composer"
          onClick={onUse}
        >
          {t("office.write", { name: agent.name })}
        </button>
      )}
    </>
  );
}

function Line({ line: { role, text }, agentId }: { line: OfficeReplyLine; agentId: string }) {
  if (role === "user")
    return (
      <p
        dir="auto"
        className="max-w-9/10 shrink-0 self-end rounded-bubble rounded-br-lg bg-said px-4 py-2.5 wrap-anywhere whitespace-pre-wrap"
      >
        {text}
      </p>
    );
  return (
    <div dir="auto" className="shrink-0 wrap-anywhere">
      <MarkdownContent content={text} agentId={agentId} typography="chat" />
    </div>
  );
}

function LatestFiles({ agentId }: { agentId: string }) {
  const latest = useLatestFiles(agentId);
  return latest.length ? <ProducedFiles files={latest} /> : null;
}
