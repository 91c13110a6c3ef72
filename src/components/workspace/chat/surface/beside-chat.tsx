import { type ReactNode, useCallback, useEffect, useLayoutEffect, useMemo, useState } from "react";
import type { FilePreviewOpener } from "#src/components/preview/file-preview-context.ts";
import { useBreakpoint } from "#src/components/ui/use-breakpoint.ts";
import { SHEET_MIN, SheetBeside } from "#src/components/workspace/beside/sheet-beside.tsx";
import { useFollowedBrowser } from "#src/components/workspace/right-workspace/browser/followed-browser.ts";
import { hasOpenPage, useFollowedPage } from "#src/components/workspace/right-workspace/browser/host/followed-page.ts";
import { useRightWorkspaceController } from "#src/components/workspace/right-workspace/controller.ts";
import { RightWorkspaceMemoryProvider } from "#src/components/workspace/right-workspace/memory.tsx";
import { isShown } from "#src/components/workspace/right-workspace/workspace-state.ts";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useElementWidth } from "#src/hooks/use-element-width.ts";
import { answerConnectorsRequest, useConnectorsRequest } from "#src/stores/chat/connectors/drawer.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import type { BrowserTakeover } from "#src/utils/chat/timeline/records.ts";
import { selectShownDevice, useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { useOpenFile } from "../panel/open-file.ts";
import { ConnectorsDrawer } from "./connectors-drawer.tsx";
import { AgentOutputsDrawer } from "./outputs-drawer.tsx";
import { useWayIntoDocument } from "./way-into-document.ts";

/** What a chat needs to be read and written in. */
const CHAT_MIN = 360;
/** A page of a file can't be read in less. */
const FILE_MIN = 560;
/** Around and between both. */
const GAPS = 24;
const WIDTH = { storageKey: STORAGE_KEYS.rightWorkspaceWidth, cssVar: "--beside-width" } as const;

// Nobody needs it before something is opened.
const RightWorkspacePanel = laterComponent(
  async () => (await import("#src/components/workspace/right-workspace/right-workspace-panel.tsx")).RightWorkspacePanel,
);
const FilePreview = laterComponent(async () => (await import("#src/components/preview/file-preview.tsx")).FilePreview);

/** What the chat has to know of its neighbour, and what it tells it. */
export type ChatNeighbour = {
  opener: FilePreviewOpener;
  isOpen: boolean;
  /** The chat can't be reached meanwhile. */
  isCovering: boolean;
  toggle: () => void;
  /** The agent has got a message of the user. */
  onMessageAccepted: () => void;
  /** A new chat has become this conversation. */
  onConversation: (conversationId: string) => void;
};

type BesideChatProps = {
  agent: { id: string; name: string };
  conversationId: string | null;
  /** Whether tabs belong to this chat; without them files open over it. */
  hasTabs: boolean;
  onChange: (neighbour: ChatNeighbour) => void;
};

/** The files that are opened from a chat, and the sheet beside it on which they lie. */
export function BesideChat(props: BesideChatProps) {
  const deviceSn = useWorkspaceStore(selectShownDevice);
  return (
    <RightWorkspaceMemoryProvider deviceSn={deviceSn}>
      <Neighbour {...props} />
    </RightWorkspaceMemoryProvider>
  );
}

/** Whether a message is being written. What came over it would swallow the next words. */
function isWriting(): boolean {
  const focused = document.activeElement;
  if (!focused?.matches("[data-chat-composer]")) return false;
  return (focused instanceof HTMLTextAreaElement ? focused.value : focused.textContent) !== "";
}

function Neighbour({ agent, conversationId, hasTabs, onChange }: BesideChatProps): ReactNode {
  const { t } = useTranslation("chat");
  const agentId = agent.id;
  const client = useStandingLocalServerClient();
  const isWide = useBreakpoint("md");
  const controller = useRightWorkspaceController({ agentId, conversationId });
  const { openDocument, updateDocument, takeOverBrowser, clearBrowserTarget, moveTo } = controller;
  const isTabbed = hasTabs && isWide;
  const goIntoDocument = useWayIntoDocument();
  const tabs = useMemo(() => {
    const open: typeof openDocument = (path, details) => {
      openDocument(path, details);
      goIntoDocument();
    };
    return isTabbed ? { openDocument: open, updateDocument } : undefined;
  }, [isTabbed, openDocument, updateDocument, goIntoDocument]);
  const { opener, dialog, keepPlace, closeDialog } = useOpenFile(tabs);
  const [marker, setMarker] = useState<HTMLElement | null>(null);
  const width = useElementWidth(marker?.parentElement) ?? 0;
  const isTightFor = (sheet: number) => width > 0 && width < CHAT_MIN + sheet + GAPS;
  const isTight = isTightFor(SHEET_MIN);
  const least = controller.activeView?.type === "document" ? FILE_MIN : SHEET_MIN;
  const isOpen = isTabbed && isShown(controller);
  const isCovering = isOpen && isTightFor(least);
  const onHandedOver = useCallback(
    (tab: BrowserTakeover) => takeOverBrowser(tab, isTight && isWriting()),
    [takeOverBrowser, isTight],
  );
  useFollowedBrowser(agentId, isTabbed ? conversationId : null, onHandedOver);
  const { showBrowser, showConnectors } = controller;
  useFollowedPage(isTabbed ? conversationId : null, () => {
    if (!isTight || !isWriting()) showBrowser();
  });
  const isAsked = useConnectorsRequest(({ isWaiting }) => isWaiting);
  // In a window without tabs a drawer shows them, until it is closed.
  useEffect(() => {
    if (!isAsked || !isTabbed) return;
    answerConnectorsRequest();
    showConnectors();
  }, [isAsked, isTabbed, showConnectors]);
  const [isDrawerOpen, setDrawerOpen] = useState(false);
  const { toggle: toggleSheet } = controller;
  const toggle = useMemo(() => (isWide ? toggleSheet : () => setDrawerOpen(true)), [isWide, toggleSheet]);
  const onMessageAccepted = useCallback(
    () => clearBrowserTarget(hasOpenPage(conversationId)),
    [clearBrowserTarget, conversationId],
  );
  useLayoutEffect(
    () => onChange({ opener, isOpen, isCovering, toggle, onMessageAccepted, onConversation: moveTo }),
    [onChange, opener, isOpen, isCovering, toggle, onMessageAccepted, moveTo],
  );
  return (
    <div ref={setMarker} className="contents">
      {isOpen && (
        <SheetBeside
          label={t("beside.label")}
          resizeLabel={t("beside.resize")}
          width={WIDTH}
          least={least}
          most={width - CHAT_MIN - GAPS}
          isCovering={isCovering}
        >
          <RightWorkspacePanel
            controller={controller}
            agentId={agentId}
            conversationId={conversationId}
            onBack={isCovering ? toggle : undefined}
          />
        </SheetBeside>
      )}
      {!isWide && <AgentOutputsDrawer agent={agent} open={isDrawerOpen} onOpenChange={setDrawerOpen} />}
      {!isTabbed && (
        <ConnectorsDrawer
          open={isAsked}
          agentId={agentId}
          conversationId={conversationId}
          onClose={answerConnectorsRequest}
        />
      )}
      {dialog && client && (
        <FilePreview open client={client} {...dialog} onReadingPositionChange={keepPlace} onClose={closeDialog} />
      )}
    </div>
  );
}
