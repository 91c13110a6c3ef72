import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { t } from "#src/i18n/index.ts";
import { useConversationSearchStore } from "#src/stores/conversation-search/index.ts";
import { type ContentItem, useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { CanvasPanel } from "./canvas-panel.tsx";
import { ConversationSearchShortcut } from "./conversation-search-shortcut.tsx";
import { formatArtifactTime } from "./format-time.ts";

const workspace = useWorkspaceStore.getInitialState();
afterEach(() => {
  cleanup();
  useWorkspaceStore.setState(workspace, true);
  useConversationSearchStore.getState().hide();
});

const now = new Date(2027, 0, 20, 8, 30);
const ago = (days: number, hours = 0) => new Date(now.getTime() - (days * 24 + hours) * 3_600_000).toISOString();
test.each([
  ["today", ago(0, 1), "07:30"],
  ["last night", ago(0, 10), "Yesterday"],
  ["a day ago", ago(1, 2), "Yesterday"],
  ["three days ago", ago(3), "3 days ago"],
  ["ten days ago", ago(10), "01/10"],
  ["no time at all", "soon", ""],
])("something made %s", (_, createdAt, expected) => {
  expect(formatArtifactTime(createdAt, now.getTime(), t)).toBe(expected);
});

test("the canvas counts and lists what the current agent made, newest first", () => {
  const item = (id: string, more: Partial<ContentItem> = {}): ContentItem => ({
    id,
    title: id,
    agentId: "main",
    source: "agent-output",
    type: "document",
    createdAt: "2026-01-01T00:00:00Z",
    ...more,
  });
  useWorkspaceStore.setState({
    agents: [{ id: "main", name: "Tolv" }] as never,
    currentAgentId: "main",
    contentItems: [
      item("older.md"),
      item("newer.md", { createdAt: "2026-02-01T00:00:00Z", size: "2 KB" }),
      item("upload.md", { source: "upload" }),
      item("others.md", { agentId: "scout" }),
    ],
  });
  render(<CanvasPanel />);
  expect(screen.getByRole("heading").textContent).toBe("Newest results (2)");
  const rows = screen.getAllByRole("listitem").map((row) => row.textContent);
  expect(rows).toEqual([expect.stringMatching(/^newer.mdDocument · 2 KB/), expect.stringMatching(/^older.mdDocument/)]);
});

const search = { key: "k", ctrlKey: true };
test.each([
  ["/workspace/chat", search, true],
  ["/workspace/chat", { key: "K", metaKey: true }, true],
  ["/workspace/chat", { ...search, shiftKey: true }, false],
  ["/workspace/chat", { ...search, altKey: true }, false],
  ["/workspace/chat", { ...search, isComposing: true }, false],
  ["/workspace/chat", { ...search, repeat: true }, false],
  ["/workspace/files", search, false],
])("at %s the keys %j search the conversations: %s", async (address, keys, expected) => {
  await renderInRouter(<ConversationSearchShortcut />, address);
  fireEvent.keyDown(document.body, keys);
  expect(useConversationSearchStore.getState().open).toBe(expected);
});

test("an open dialog keeps the keys, a closed one doesn't", async () => {
  const dialog = (state: string) => <div role="dialog" data-state={state} />;
  await renderInRouter([<ConversationSearchShortcut key="keys" />, <div key="dialog">{dialog("open")}</div>]);
  fireEvent.keyDown(document.body, search);
  expect(useConversationSearchStore.getState().open).toBe(false);
  screen.getByRole("dialog").dataset["state"] = "closed";
  fireEvent.keyDown(document.body, search);
  expect(useConversationSearchStore.getState().open).toBe(true);
});
