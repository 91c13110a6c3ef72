import { type RefObject, useMemo, useSyncExternalStore } from "react";
import type { OfficeAgent } from "../domain/office-agent.ts";
import type { OfficeAgentWork } from "../jobs/projection.ts";
import { AgentOfficeReplyWindow } from "./reply-window.tsx";

/** Beside the rail there is room for one window and the office. */
const OFFICE_REPLY_MOBILE_QUERY = "(max-width: 1119px)";
/** The first one is large, with a picture. */
const [WIDTH, SMALL_WIDTH, GAP] = [372, 300, 16];
/** Three side by side have room only if the first one is no wider than the others. */
const TIGHT_QUERY = "(max-width: 1351px)";

function followWidth(listener: () => void): () => void {
  addEventListener("resize", listener);
  return () => removeEventListener("resize", listener);
}
const useMedia = (query: string): boolean => useSyncExternalStore(followWidth, () => matchMedia(query).matches);
export const useOfficeReplyMobile = (): boolean => useMedia(OFFICE_REPLY_MOBILE_QUERY);

export interface OpenOfficeWindow {
  agentId: string;
  /** Its place beside the others, from the right. */
  slot: number;
}
/** Those of the open windows that the page has room for. */
export function useShownWindows(windows: readonly OpenOfficeWindow[], isList: boolean): readonly OpenOfficeWindow[] {
  const isAlone = useOfficeReplyMobile() && !isList;
  return useMemo(() => (isAlone ? windows.slice(-1) : windows), [windows, isAlone]);
}
interface AgentOfficeReplyWindowsProps {
  layerRef: RefObject<HTMLDivElement | null>;
  /** The one that was used last stands at the end. */
  windows: readonly OpenOfficeWindow[];
  writingTo: string | undefined;
  pressed: { agentId: string; count: number };
  agents: readonly OfficeAgent[];
  work: ReadonlyMap<string, OfficeAgentWork>;
  isActive: boolean;
  /** They stand below a list, in its columns, and not over a picture. */
  isList: boolean;
  hasPicture: boolean;
  onRaise: (agentId: string) => void;
  onWrite: (agentId: string) => void;
  onClose: (agentId: string) => void;
  onOpenChat: (agentId: string, conversationId?: string) => void;
}
/** The windows of up to three agents. */
export function AgentOfficeReplyWindows(props: AgentOfficeReplyWindowsProps) {
  const { layerRef, windows, writingTo, pressed, agents, work, isActive, isList, hasPicture } = props;
  const { onRaise, onWrite, onClose, onOpenChat } = props;
  const isMobile = useOfficeReplyMobile();
  const isTight = useMedia(TIGHT_QUERY) && windows.length > 2;
  const shiftOf = (slot: number) =>
    isMobile || slot === 0 ? 0 : (isTight ? SMALL_WIDTH : WIDTH) + GAP + (slot - 1) * (SMALL_WIDTH + GAP);
  const onTop = windows.at(-1)?.agentId;
  return (
    <div
      ref={layerRef}
      data-office-titlebar-safe-zone="true"
      data-testid="office-agent-reply-windows"
      className={
        isList
          ? "grid grid-cols-1 gap-4 px-4 pt-2 pb-4 sm:grid-cols-2 lg:grid-cols-3"
          : "pointer-events-none absolute inset-0 z-6"
      }
    >
      {/* Elements stay where they are, whichever was used last. */}
      {windows
        .toSorted((left, right) => left.slot - right.slot)
        .map(({ agentId, slot }) => {
          const agent = agents.find(({ id }) => id === agentId);
          const isSmall = !isMobile && slot > 0;
          return (
            agent && (
              <AgentOfficeReplyWindow
                key={agentId}
                agent={agent}
                work={work.get(agentId)}
                placement={isList ? undefined : { kind: "top-right", shift: shiftOf(slot) }}
                isSmall={isSmall}
                isNarrow={isSmall || isTight}
                hasPicture={hasPicture && !isSmall}
                isActive={isActive}
                isOnTop={agentId === onTop}
                isWritingHere={isActive && agentId === writingTo}
                pressed={agentId === pressed.agentId ? pressed.count : undefined}
                onRaise={() => onRaise(agentId)}
                onWrite={() => onWrite(agentId)}
                onClose={() => onClose(agentId)}
                onOpenChat={onOpenChat}
              />
            )
          );
        })}
    </div>
  );
}
