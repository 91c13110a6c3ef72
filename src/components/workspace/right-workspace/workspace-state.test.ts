import { expect, test } from "vitest";
import * as state from "./workspace-state.ts";

const target = { agent_id: "main", browser_session_id: "s", tab_id: "t" };
const open = (path: string) => (now: state.RightWorkspaceState) => state.openDocument(now, path, {});
const close = (path: string) => (now: state.RightWorkspaceState) =>
  state.closeDocument(now, now.documents.find((document) => document.path === path)!.id);
const tool = (type: "artifacts" | "browser") => (now: state.RightWorkspaceState) => state.activate(now, { type });

/** The tabs, with the one in front in brackets. */
function strip({ documents, activeView: view, artifactsVisible, browserVisible }: state.RightWorkspaceState): string {
  const tabs = [
    ...(artifactsVisible ? [{ name: "artifacts", isFront: view?.type === "artifacts" }] : []),
    ...documents.map(({ id, path: name }) => ({ name, isFront: view?.type === "document" && view.id === id })),
    ...(browserVisible ? [{ name: "browser", isFront: view?.type === "browser" }] : []),
  ];
  return tabs.map(({ name, isFront }) => (isFront ? `[${name}]` : name)).join(" ");
}

test.each([
  ["a document comes to the front once, however often it is opened", [open("/a"), open("/b"), open("/a")], "[/a] /b"],
  ["its neighbour to the right follows a closed document", [open("/a"), open("/b"), open("/a"), close("/a")], "[/b]"],
  ["then the one to the left", [open("/a"), open("/b"), close("/b")], "[/a]"],
  ["then the browser", [tool("artifacts"), tool("browser"), open("/a"), close("/a")], "artifacts [browser]"],
  ["then the results", [tool("artifacts"), open("/a"), close("/a")], "[artifacts]"],
  ["then nothing", [open("/a"), close("/a")], ""],
  ["a name with half a character opens, too", [open("/\ud800")], "[/\ud800]"],
  ["what is closed behind the front changes nothing in front", [open("/a"), open("/b"), close("/a")], "[/b]"],
  [
    "a tab that the agent hands over comes once",
    [
      (now: state.RightWorkspaceState) => state.showBrowser(now, target),
      (now: state.RightWorkspaceState) => state.closeTool(now, "browser"),
      open("/a"),
      (now: state.RightWorkspaceState) => state.showBrowser(now, { ...target }),
    ],
    "[/a]",
  ],
  [
    "and again after the user has written",
    [
      (now: state.RightWorkspaceState) => state.showBrowser(now, target),
      state.clearBrowserTarget,
      (now: state.RightWorkspaceState) => state.showBrowser(now, target),
    ],
    "[browser]",
  ],
])("%s", (_, steps, expected) => {
  expect(strip(steps.reduce((now, step) => step(now), state.EMPTY_WORKSPACE))).toBe(expected);
});

test("the device's answer finds its document, also when it knows another path for it", () => {
  const opened = state.openDocument(state.EMPTY_WORKSPACE, "/link/a b.md", { filename: "a b.md", size: 1 });
  const known = state.updateDocument(opened, "/link/a b.md", { path: "/real/a b.md", size: 2 });
  const again = state.openDocument(known, "/real/a b.md", {});
  expect(again.documents).toEqual([
    { id: "%2Flink%2Fa%20b.md", path: "/real/a b.md", filename: "a b.md", size: 2, fileType: 10 },
  ]);
});

test("what was stored is read back, and a front view that is gone gives way", () => {
  const stored = state.showBrowser(state.saveReadingPosition(open("/a")(state.EMPTY_WORKSPACE), "%2Fa", 40), target);
  const read = (value: unknown) => state.storedWorkspace(JSON.parse(JSON.stringify(value)));
  expect(read(stored)).toEqual(stored);
  const damaged = {
    ...stored,
    activeView: { type: "document", id: "gone" },
    documents: [...stored.documents, { id: 1 }],
  };
  expect(strip(read(damaged)!)).toBe("[/a] browser");
  expect(read("no workspace")).toBeUndefined();
});
