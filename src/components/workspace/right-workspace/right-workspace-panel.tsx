import { FolderOpen, Globe, type LucideIcon, PanelRightClose, Plug } from "lucide-react";
import { type ReactNode, useLayoutEffect } from "react";
import { flushSync } from "react-dom";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import { ConnectorsSheet } from "../connectors/connectors-sheet.tsx";
import type { RightWorkspaceController } from "./controller.ts";
import { BrowserView } from "./browser/browser-view.tsx";
import { ArtifactsView } from "./artifacts-view.tsx";
import { DocumentPanels } from "./document-panels.tsx";
import { closeTab, DocumentPreviewTabs, panelId, tabId, TabStrip, WorkspaceTab } from "./document-tabs.tsx";

type RightWorkspacePanelProps = {
  controller: RightWorkspaceController;
  agentId: string;
  conversationId: string | null;
  /** It covers the chat, so it has the way back to it. */
  onBack?: (() => void) | undefined;
};

/** What stands beside a chat: the agent's results, the documents that were opened, the browser. */
export function RightWorkspacePanel({ controller, agentId, conversationId, onBack }: RightWorkspacePanelProps) {
  const { t } = useTranslation("chat");
  const { documents, activeView, artifactsVisible, browserVisible, connectorsVisible } = controller;
  const front = activeView?.type;
  const lastDocument = documents.at(-1)?.id;
  // What was opened from a panel hides that panel, and with it what had the focus.
  useLayoutEffect(() => {
    if (!activeView || !document.activeElement?.closest("[role=tabpanel][hidden]")) return;
    document.getElementById(tabId(activeView.type === "document" ? activeView.id : activeView.type))?.focus();
  }, [activeView]);
  return (
    <>
      <div className="window-drag flex h-14 shrink-0 items-center gap-2 border-b border-line bg-(--workspace-module-bg) px-2">
        <TabStrip
          label={t("beside.label")}
          views={[
            ...(artifactsVisible ? ["artifacts"] : []),
            ...documents.map(({ id }) => id),
            ...(browserVisible ? ["browser"] : []),
            ...(connectorsVisible ? ["connectors"] : []),
          ]}
          className="relative flex min-w-0 flex-1 items-center gap-1 scroll-sideways [scrollbar-width:none]"
        >
          {artifactsVisible && (
            <WorkspaceTab
              view="artifacts"
              isActive={front === "artifacts"}
              icon={<FolderOpen className="size-3.5 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />}
              label={t("filesHeader.deliverable")}
              onActivate={controller.showArtifacts}
              onClose={() => closeTab(controller.closeArtifacts, [lastDocument, "browser"])}
            />
          )}
          <DocumentPreviewTabs
            documents={documents}
            activeView={activeView}
            onActivateDocument={controller.activateDocument}
            onCloseDocument={controller.closeDocument}
          />
          {browserVisible && (
            <WorkspaceTab
              view="browser"
              isActive={front === "browser"}
              icon={<Globe className="size-3.5 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />}
              label={t("beside.browser")}
              onActivate={controller.showBrowser}
              onClose={() => closeTab(controller.closeBrowser, [lastDocument, "artifacts"])}
            />
          )}
          {connectorsVisible && (
            <WorkspaceTab
              view="connectors"
              isActive={front === "connectors"}
              icon={<Plug className="size-3.5 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />}
              label={t("capabilities.connectors.title")}
              onActivate={controller.showConnectors}
              onClose={() => closeTab(controller.closeConnectors, [lastDocument, "browser", "artifacts"])}
            />
          )}
        </TabStrip>
        {!artifactsVisible && (
          <OpenTool
            view="artifacts"
            icon={FolderOpen}
            label={t("filesHeader.deliverable")}
            show={controller.showArtifacts}
          />
        )}
        {!browserVisible && (
          <OpenTool view="browser" icon={Globe} label={t("beside.browser")} show={controller.showBrowser} />
        )}
        {onBack && (
          <Button
            variant="ghost"
            size="toolbar-icon"
            className="text-rest"
            data-titlebar-control=""
            aria-label={t("beside.back")}
            onClick={onBack}
          >
            <PanelRightClose className="size-4" strokeWidth={1.75} />
          </Button>
        )}
      </div>
      {artifactsVisible && (
        <ToolPanel view="artifacts" isActive={front === "artifacts"}>
          <ArtifactsView agentId={agentId} />
        </ToolPanel>
      )}
      <DocumentPanels {...controller} conversationId={conversationId} />
      {front === "browser" && (
        <ToolPanel view="browser" isActive>
          <BrowserView
            key={conversationId}
            agentId={agentId}
            conversationId={conversationId}
            target={controller.browserTarget}
          />
        </ToolPanel>
      )}
      {front === "connectors" && (
        <ToolPanel view="connectors" isActive>
          <ConnectorsSheet agentId={agentId} conversationId={conversationId} />
        </ToolPanel>
      )}
    </>
  );
}

type OpenToolProps = { view: string; icon: LucideIcon; label: string; show: () => void };

const OpenTool = ({ view, icon: Icon, label, show }: OpenToolProps) => (
  <Button
    variant="ghost"
    size="toolbar-icon"
    className="text-rest"
    data-titlebar-control=""
    aria-label={label}
    onClick={() => {
      // A tab takes the place of this button.
      flushSync(show);
      document.getElementById(tabId(view))?.focus();
    }}
  >
    <Icon className="size-4" strokeWidth={1.75} />
  </Button>
);

type ToolPanelProps = { view: string; isActive: boolean; children: ReactNode };

const ToolPanel = ({ view, isActive, children }: ToolPanelProps) => (
  <div
    role="tabpanel"
    id={panelId(view)}
    aria-labelledby={tabId(view)}
    hidden={!isActive}
    className="flex min-h-0 flex-1 flex-col [&[hidden]]:hidden"
  >
    {children}
  </div>
);
