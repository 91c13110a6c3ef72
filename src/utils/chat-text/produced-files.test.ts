import { expect, test } from "vitest";
import type { ChatAttachment } from "../chat/timeline/records.ts";
import { inferFileType } from "../device-files/kinds.ts";
import {
  extractInlineImageArtifactPaths,
  isAgentOutputArtifactPath,
  stripTrailingProducedMediaReferences,
  withoutProducedMediaAtEnd,
} from "./agent-output.ts";
import {
  formatConcernedPath,
  formatProducedFileDisplayFolder,
  stripAgentOutputSessionBucket,
} from "../device-files/display-path.ts";
import {
  contentCardsView,
  contentMediaPlacementView,
  dedupedAttachments,
  producedFilesView,
} from "./produced-files-view.ts";
import { redactFocusRuntimeDetails } from "./runtime-details.ts";

const file = (path: string, size = 1, more = {}) => ({ path, name: path.split("/").at(-1), size, mtime: 7, ...more });
const card = (id: string, payload: Record<string, unknown>, more: Partial<ChatAttachment> = {}): ChatAttachment => ({
  id,
  category: "content",
  kind: "content.media",
  v: 1,
  state: "done",
  payload,
  ...more,
});

test("a content card stands where it first came and shows what came last", () => {
  const attachments = [
    card("a", {}, { dedupKey: "x", fallbackText: "old" }),
    card("b", {}, { kind: "interactive.notice", dedupKey: "x" }),
    card("c", {}, { kind: "content.summary", dedupKey: "x" }),
    card("d", {}, { dedupKey: "x", fallbackText: "new" }),
    card("e", {}),
    card("e", {}, { fallbackText: "again" }),
  ];
  expect(dedupedAttachments(attachments).map(({ id, fallbackText }) => [id, fallbackText])).toEqual([
    ["d", "new"],
    ["b", undefined],
    ["c", undefined],
    ["e", "again"],
  ]);
});

test("the files that a turn produced, each path once", () => {
  const attachments = [
    card("a", { source: "produced", items: [file("/a/x.png"), file("/a/notes.txt", 1, { role: "working" })] }),
    card("b", { source: "search", items: [file("/b/found.png")] }),
    card("c", { source: "produced", items: [file("/a/x.png", 2), file("/a/y.pdf", 3)] }),
    card("d", { source: "produced", items: "damaged" }),
    card("e", { source: "produced", items: [file("/a/newer.png")] }, { v: 2 }),
  ];
  expect(producedFilesView(attachments)).toEqual([
    { path: "/a/x.png", name: "x.png", size: 1, mtime: 7 },
    { path: "/a/y.pdf", name: "y.pdf", size: 3, mtime: 7 },
  ]);
});

test("the content cards of a reply in their order, without those that can't be read", () => {
  const app = { name: "pantry", display_name: "Pantry", app_instance_id: "i", current_version_id: "v", revision: 1 };
  const attachments = [
    card("a", { title: "Made", lines: [], refs: [], results: [app] }, { kind: "content.summary" }),
    card("b", { lines: "damaged" }, { kind: "content.summary" }),
    card("c", {}, { kind: "memory.saved" }),
    card("d", { source: "search", items: [] }),
  ];
  expect(contentCardsView(attachments)).toMatchObject([{ id: "a", results: [app] }, { id: "d" }]);
});

test("a media card stands under the one tool row that made it", () => {
  const media = (id: string, call_id: string, source = "search") => card(id, { source, items: [], call_id });
  const { byCallId, placedIds } = contentMediaPlacementView(
    [media("a", "one"), media("b", "twice"), media("c", "gone"), media("d", "one", "produced"), media("e", "one")],
    ["one", "twice", "twice"],
  );
  expect([[...byCallId.keys()], [...placedIds]]).toEqual([["one"], ["a", "e"]]);
});

test.each([
  ["/data/agents/main/output/x.png", true],
  ["/data/agents/data/main/output/a/x.png", true],
  ["/volume1/agents/data/main/output/x.png", true],
  ["/volume1/agents/data/data/main/output/x.png", false],
  ["/data/agents/main/output", false],
  ["/data/agents/main/output/", false],
  ["/data/agents/other/output/x.png", false],
  ["/data/agents/main/output/../../other/x.png", false],
  ["/data/agents/main/output/..\\x.png", false],
  ["data/agents/main/output/x.png", false],
])("%s is the agent's output: %s", (path, expected) => {
  expect(isAgentOutputArtifactPath(path, "main")).toBe(expected);
});

test("pictures that a reply names are the agent's own, at most four", () => {
  const names = [1, 2, 3, 4, 5].map((at) => `output/${at}.png`).join(" and ");
  const again = "/volume1/subvol/agents/data/main/output/1.png";
  const text = `/data/agents/other/output/a.png output/notes.md \`output/1.png\` ${again} ${names}`;
  expect(extractInlineImageArtifactPaths(text, "main")).toEqual(
    [1, 2, 3, 4].map((at) => `/data/agents/main/output/${at}.png`),
  );
});

const chart = "/data/agents/main/output/chart.png";
test.each([
  [`Here it is:\n${chart}`, "Here it is:"],
  ["Here it is 📷 `chart.png`  ", "Here it is"],
  ["Look 📷 here: chart.png\n\n\n\nDone.", "Look 📷 here:\n\nDone."],
  ["```\nchart.png\n```\nsee chart.png", "```\nchart.png\n```\nsee"],
  ["`notes.md` and `chart.png`", "`notes.md` and `chart.png`"],
  ["It shows:\n\n- `chart.png`\n- the rest", "It shows:\n\n- the rest"],
  ["nothing 📷", "nothing 📷"],
  ["heatchart.png", "heatchart.png"],
  ["sheet.pdf", "sheet.pdf"],
])("%j without what the card shows", (content, expected) => {
  const files = [file(chart), file("/data/agents/main/output/sheet.pdf")].map((entry) => ({
    ...entry,
    name: entry.name!,
  }));
  expect(stripTrailingProducedMediaReferences(content, files, "main")).toBe(expected);
});

test.each([
  ["Here it is:\n\n- `chart.png`\n", "Here it is:"],
  ["`chart.png`\n\nI saved it as chart.png", "`chart.png`\n\nI saved it as chart.png"],
  ["📷 chart.png", ""],
])("%j shows above the picture as %j", (content, expected) => {
  expect(withoutProducedMediaAtEnd(content, [{ ...file(chart), name: "chart.png" }], "main")).toBe(expected);
});

test.each([
  ["/Users/ada/reports/may", "Tolv/reports/may"],
  ["/home/ada", "Tolv"],
  ["/opt/work", "Tolv/opt/work"],
  ["/volume1/subvol/agents/data/main/output", "Tolv/output"],
  ["/data/user/Photos", "Photos"],
])("folder %s reads %s", (folder, expected) => {
  const options = { agents: [{ id: "main", name: "Tolv" }], currentAgentId: "main" };
  expect(formatProducedFileDisplayFolder(folder, options)).toBe(expected);
});

test.each([
  ["/data/user/Photos/", "Photos"],
  ["/data/user", "My files"],
  ["/data/agents", "Agents"],
  ["/data/agents/main/output", "Tolv/output"],
  ["/", "/"],
  ["/etc/passwd", "/etc/passwd"],
  ["/data/user/Photos/../..", "/data"],
])("who is asked about %s reads %s", (path, expected) => {
  const options = { agents: [{ id: "main", name: "Tolv" }], currentAgentId: "main" };
  expect(formatConcernedPath(path, options)).toBe(expected);
});

test.each([
  ["/data/agents/main/output/aB3_-6gH9jK2/x/y.png", "/data/agents/main/output/x/y.png"],
  ["/data/agents/main/output/aB3_-6gH9jK2", "/data/agents/main/output/aB3_-6gH9jK2"],
  ["/data/agents/main/output/short/y.png", "/data/agents/main/output/short/y.png"],
])("%s without the folder of its conversation", (path, expected) => {
  expect(stripAgentOutputSessionBucket(path)).toBe(expected);
});

test.each([
  ["photo.HEIC", 10, 1],
  ["clip.mp4", 10, 2],
  ["README", 1, 1],
  ["data.bin", 99, 10],
  ["film.ts", 2, 2],
  ["main.ts", 10, 4],
])("%s, filed as %i, is of kind %i", (name, filed, kind) => {
  expect(inferFileType(name, filed)).toBe(kind);
});

test("fields of the agents' own book-keeping stay out of what people read", () => {
  const text =
    "Saved.\n\n- `focus_space_id`: abc\n- **expected_revision**:\n12\n\n\nNext: the idempotency_key of your shop.";
  expect(redactFocusRuntimeDetails(text)).toBe("Saved.\n\nNext: the idempotency_key of your shop.");
  const about = "An idempotency_key: send it with each order.";
  expect(redactFocusRuntimeDetails(about)).toBe(about);
});
