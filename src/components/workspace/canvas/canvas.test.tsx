import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { t } from "#src/i18n/index.ts";
import { type ContentItem, useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { ArtifactPreviewModal } from "./artifact-preview-modal.tsx";
import { CanvasPanel } from "./canvas-panel.tsx";
import { formatArtifactTime } from "./format-time.ts";

const workspace = useWorkspaceStore.getInitialState();
afterEach(() => {
  cleanup();
  useWorkspaceStore.setState(workspace, true);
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

const item = (id: string, more: Partial<ContentItem> = {}): ContentItem => ({
  id,
  title: id,
  agentId: "main",
  source: "agent-output",
  type: "document",
  createdAt: "2026-01-01T00:00:00Z",
  ...more,
});

test("the canvas counts and lists what the current agent made, newest first", () => {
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

test("a drawing is never drawn in the page itself, and one that can't be loaded says so", async () => {
  const drawing = item("plan.svg", { type: "image", thumbnail: "http://127.0.0.1:9/thumbnail?path=%2Fplan.svg" });
  useWorkspaceStore.setState({ contentItems: [drawing], artifactPreviewId: drawing.id });
  render(<ArtifactPreviewModal />);
  expect(document.querySelector("img")).toBeNull();
  await screen.findByText(t("artifact.previewComingSoon"));
});
