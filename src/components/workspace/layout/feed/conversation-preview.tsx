import { useRef } from "react";
import { createPortal } from "react-dom";
import { useShallow } from "zustand/react/shallow";
import { cn } from "#src/components/ui/class-names.ts";
import { usePlacement } from "#src/components/ui/menu/use-placement.ts";
import { TOOLTIP_Z } from "#src/components/ui/overlay/layers.ts";
import { getOverlayRoot } from "#src/components/ui/overlay/overlay-root.ts";
import { usePresence } from "#src/components/ui/overlay/use-presence.ts";
import { deriveSessionLiveStatus } from "#src/utils/chat/converters/live-status.ts";
import { formatRelativeTime } from "#src/utils/chat/converters/relative-time.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useTurnStateStore } from "#src/stores/chat/turn-state.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import type { PreviewTarget } from "./use-conversation-preview.ts";

const LEAVE_MS = 150;

/** What a conversation was last about. It is only looked at: the pointer passes through. */
export function ConversationPreview({ target, open }: { target: PreviewTarget | null; open: boolean }) {
  const { present } = usePresence(open, LEAVE_MS);
  const panel = useRef<HTMLDivElement>(null);
  const isDrawn = present && target !== null;
  usePlacement(panel, isDrawn, {
    anchor: () => target?.anchor ?? null,
    placement: "rightStart",
    sideOffset: 0,
    autoFlip: false,
    container: null,
  });
  const agents = useWorkspaceStore((state) => state.agents);
  if (!isDrawn) return null;
  const { title, updatedAt, agentId } = target.conversation;
  const lastMessage = openingOf(target.conversation.lastMessage);
  const agent = agents.find(({ id }) => id === agentId)?.name;
  return createPortal(
    <div
      ref={panel}
      aria-hidden
      data-state={open ? "open" : "closed"}
      data-side="right"
      className="motion-pop pointer-events-none fixed w-72 rounded-card bg-elevated p-3.5 text-footnote text-secondary shadow-float"
      style={{ zIndex: TOOLTIP_Z }}
    >
      <p className="text-small font-medium wrap-anywhere text-primary">{title}</p>
      {lastMessage && target.conversation.lastMessage !== title && (
        <p className="mt-1 line-clamp-3 wrap-anywhere">{lastMessage}</p>
      )}
      <LiveStatus conversationId={target.conversation.id} />
      <p className="mt-2 flex gap-3 text-caption text-tertiary">
        {agent && <span className="truncate">{agent}</span>}
        <span className="whitespace-nowrap">{formatRelativeTime(updatedAt)}</span>
      </p>
    </div>,
    getOverlayRoot(),
  );
}

/** What its agent does right now, or how it has ended. */
function LiveStatus({ conversationId }: { conversationId: string }) {
  const phase = useTurnStateStore(({ turnPhaseBySession }) => turnPhaseBySession.get(conversationId));
  const isRunning = useTurnStateStore(({ turnStateBySession }) => turnStateBySession.has(conversationId));
  const status = useChatStore(
    useShallow(({ messagesByConv }) => deriveSessionLiveStatus(messagesByConv[conversationId], phase, isRunning)),
  );
  const text = status.phaseText ?? status.statusLabel;
  return text ? <p className={cn("mt-2", status.statusTone === "error" && "text-error")}>{text}</p> : null;
}

/** The list knows the first fifty characters of a message, which mostly end within a word, and often within a table. */
function openingOf(message: string): string {
  const text = message
    .slice(0, 1000)
    .replace(/\|.*\| +\|.*/, "")
    .trimEnd();
  return text.length < 48 || /[.!?…。！？]$/.test(text) ? text : `${text.replace(/\s+\S{0,20}$/, "")}…`;
}
