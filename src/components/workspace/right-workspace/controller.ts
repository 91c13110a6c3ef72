import { useMemo } from "react";
import { useRightWorkspaceMemory } from "./memory.tsx";
import {
  activate,
  type BrowserTarget,
  clearBrowserTarget,
  closeDocument,
  closeTool,
  type DocumentDetails,
  EMPTY_WORKSPACE,
  openDocument,
  type RightWorkspaceState,
  saveReadingPosition,
  showBrowser,
  updateDocument,
} from "./workspace-state.ts";

export type ChatOfWorkspace = { agentId: string; conversationId: string | null };

const keyOf = ({ agentId, conversationId }: ChatOfWorkspace) => JSON.stringify([agentId, conversationId]);

/** What stands beside a chat, and all that can be done with it. The operations stay the same for the same chat. */
export function useRightWorkspaceController({ agentId, conversationId }: ChatOfWorkspace) {
  const memory = useRightWorkspaceMemory();
  if (!memory) throw new Error("The right workspace needs its memory around it");
  const { workspaces, replaceWorkspaces } = memory;
  const operations = useMemo(() => {
    const key = keyOf({ agentId, conversationId });
    const change = (next: (state: RightWorkspaceState) => RightWorkspaceState) =>
      replaceWorkspaces((before) => {
        const state = before.get(key) ?? EMPTY_WORKSPACE;
        const changed = next(state);
        if (changed === state) return before;
        // The chat that changed last is the last that is forgotten.
        return new Map([...before].filter(([other]) => other !== key)).set(key, changed);
      });
    return {
      openDocument: (path: string, details: DocumentDetails = {}) =>
        change((state) => openDocument(state, path, details)),
      updateDocument: (path: string, details: DocumentDetails) =>
        change((state) => updateDocument(state, path, details)),
      activateDocument: (id: string) => change((state) => activate(state, { type: "document", id })),
      closeDocument: (id: string) => change((state) => closeDocument(state, id)),
      saveReadingPosition: (id: string, position: number) =>
        change((state) => saveReadingPosition(state, id, position)),
      showArtifacts: () => change((state) => activate(state, { type: "artifacts" })),
      closeArtifacts: () => change((state) => closeTool(state, "artifacts")),
      takeOverBrowser: (target: BrowserTarget, hidden?: boolean) =>
        change((state) => showBrowser(state, target, hidden)),
      showBrowser: () => change((state) => activate(state, { type: "browser" })),
      closeBrowser: () => change((state) => closeTool(state, "browser")),
      showConnectors: () => change((state) => activate(state, { type: "connectors" })),
      closeConnectors: () => change((state) => closeTool(state, "connectors")),
      clearBrowserTarget: (hasPage?: boolean) => change((state) => clearBrowserTarget(state, hasPage)),
      /** Puts everything aside, or brings it back; where nothing stands yet, the results come. */
      toggle: () =>
        change((state) => {
          if (!state.activeView) return activate(state, { type: "artifacts" });
          return { ...state, hidden: !state.hidden };
        }),
      /** A new chat has got its conversation, and what stood beside it comes along. */
      moveTo: (conversation: string) =>
        replaceWorkspaces((before) => {
          const state = before.get(key);
          const next = keyOf({ agentId, conversationId: conversation });
          if (!state || next === key || before.has(next)) return before;
          return new Map([...before].filter(([other]) => other !== key)).set(next, state);
        }),
    };
  }, [agentId, conversationId, replaceWorkspaces]);
  const state = workspaces.get(keyOf({ agentId, conversationId })) ?? EMPTY_WORKSPACE;
  return useMemo(() => ({ ...state, ...operations }), [state, operations]);
}

export type RightWorkspaceController = ReturnType<typeof useRightWorkspaceController>;
