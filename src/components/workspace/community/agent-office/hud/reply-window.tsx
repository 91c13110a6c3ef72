import { FolderOpen, MessageSquare, ToyBrick, X } from "lucide-react";
import { useEffect, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { useTranslation } from "#src/i18n/community.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { OfficeAgentAbilities } from "../abilities/abilities.tsx";
import type { OfficeAgent } from "../domain/office-agent.ts";
import { OfficeAgentFiles } from "../history/agent-files.tsx";
import { useCommandedConversation } from "../talk/talks.ts";
import { useAgentOfficePresenceMode } from "../preferences.ts";
import { OfficeDraggableWindow } from "../windows/draggable-window.tsx";
import type { OfficeWindowPlacement } from "../windows/position.ts";
import { useOfficeDialogBehavior } from "../windows/use-dialog-behavior.ts";
import type { OfficeAgentWork } from "../jobs/projection.ts";
import { useOfficeDraftKey } from "./draft-key.ts";
import { useReadHere } from "./news.ts";
import { OfficeTalk } from "./office-talk.tsx";
import { OfficeAgentPortrait } from "./portrait.tsx";

type View = "talk" | "files" | "abilities";
const ICON_BUTTON =
  "grid size-8 shrink-0 cursor-pointer place-items-center rounded-control text-secondary transition-colors hover:bg-fill hover:text-primary aria-pressed:bg-fill aria-pressed:text-primary [&>svg]:size-4 [&>svg]:stroke-[1.75]";

export interface AgentOfficeReplyWindowProps {
  agent: OfficeAgent;
  work: OfficeAgentWork | undefined;
  /** Where it floats; without one it stands where the page has room for it. */
  placement: OfficeWindowPlacement | undefined;
  /** One of those beside the first one. */
  isSmall: boolean;
  isNarrow: boolean;
  /** The office is drawn, and there is room for a picture. */
  hasPicture: boolean;
  /** Somebody looks at the office. */
  isActive: boolean;
  isOnTop: boolean;
  /** Only one window has a place to write. */
  isWritingHere: boolean;
  /** Changes whenever the user has pressed this agent: what they type next is for it. */
  pressed: number | undefined;
  onRaise: () => void;
  onWrite: () => void;
  onClose: () => void;
  onOpenChat: (agentId: string, conversationId?: string) => void;
}
/** What was said with one agent, what it is at, what it has made, and the next sentence. */
export function AgentOfficeReplyWindow(props: AgentOfficeReplyWindowProps) {
  const { agent, work, placement, isSmall, isNarrow, hasPicture, isActive, isOnTop, isWritingHere, pressed } = props;
  const { onRaise, onWrite, onClose, onOpenChat } = props;
  const hasPortrait = useAgentOfficePresenceMode() === "desk" && hasPicture;
  const { t } = useTranslation("community");
  const [view, setView] = useState<View>("talk");
  const draftKey = useOfficeDraftKey(agent.id);
  const [seenPress, setSeenPress] = useState(pressed);
  if (pressed !== undefined && seenPress !== pressed) {
    setSeenPress(pressed);
    setView("talk");
  }
  useEffect(() => {
    if (pressed !== undefined && draftKey) useChatStore.getState().requestComposerFocus(draftKey);
  }, [pressed, draftKey]);
  const commandedIn = useCommandedConversation(agent.id);
  // Whoever comes back to the office finds it as it was, and the keyboard where they have just put it.
  const [isNew, setNew] = useState(true);
  if (isNew && !isActive) setNew(false);
  const { dialogRef } = useOfficeDialogBehavior({ open: isActive, onClose, trapFocus: false, focusOnOpen: isNew });
  useReadHere(agent.id, isActive && view === "talk");
  const isAsking = work?.status === "attention";
  const views = [
    ["files", FolderOpen, t("office.window.files")],
    ["abilities", ToyBrick, t("office.window.abilities")],
  ] as const;
  const frame = {
    role: "dialog",
    "aria-label": agent.name,
    "data-office-answers-of": agent.id,
    tabIndex: -1,
    onPointerDownCapture: onRaise,
    onFocusCapture: onRaise,
  };
  const look = "flex flex-col overflow-hidden rounded-dialog bg-elevated shadow-float outline-none";
  const content = (
    <>
      <div
        data-office-window-drag-handle=""
        className={cn("shrink-0", placement && "cursor-grab touch-none active:cursor-grabbing")}
      >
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
            onClick={() => onOpenChat(agent.id, (!isAsking && commandedIn) || work?.conversationId)}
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
      {view === "talk" && (
        <OfficeTalk
          agent={agent}
          work={work}
          draftKey={draftKey}
          isWritingHere={isWritingHere}
          onWrite={onWrite}
          onOpenChat={onOpenChat}
        />
      )}
    </>
  );
  return placement ? (
    <OfficeDraggableWindow
      {...frame}
      windowRef={dialogRef}
      placement={placement}
      snapGroup="replies"
      className={cn(
        look,
        // The buttons for the view stay in sight below it.
        isSmall ? "h-100 max-h-[calc(100%-6rem)]" : "max-h-[min(560px,calc(100%-6rem))]",
        isNarrow ? "w-75" : "w-93",
        "max-w-[calc(100%-2rem)]",
        isOnTop && "z-1",
      )}
    >
      {content}
    </OfficeDraggableWindow>
  ) : (
    <div {...frame} ref={dialogRef} className={cn(look, "h-100 min-w-0")}>
      {content}
    </div>
  );
}
