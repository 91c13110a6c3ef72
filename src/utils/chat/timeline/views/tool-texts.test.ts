import { expect, test } from "vitest";
import { readableData } from "./readable-data.ts";
import { commandText, detailFromRecord, getToolArgumentPresentation } from "./tool-arguments.ts";
import { formatDisplayBytes, hasCameraTaskScopeError, rawToolDetail, toolDetailView, toolText } from "./tool-detail.ts";
import { isSaidBySummary, toolActionLabel, toolArgsSummaryView, toolLabelView } from "./tool-label.ts";
import { getToolDisplayName, getToolSemanticLabel, isVideoEditSkillReference } from "./tool-names.ts";

const named = (key: string) => key.replace("chat:tools.", "#");

test.each([
  ["Discord ", "Discord"],
  ["Web_Search", "#web_search"],
  ["bash", "#terminal"],
  ["browser_open", "#browser"],
  ["BROWSER_X", "BROWSER_X"],
  ["mcp_search", "mcp_search"],
  ["my_tool", "my_tool"],
  ["", "#fallback"],
  [" ", "#fallback"],
])("the tool %j is called %j", (name, shown) => expect(getToolDisplayName(name, named)).toBe(shown));

test.each([
  ["terminal", '{"emoji":"x","label":" Look "}', "Look"],
  ["terminal", '{"emoji":"x","label":"Look","n":1}', undefined],
  ["a__skill_view", '{"slug":"video-edit-workflow"}', "#video_edit"],
  ["skill_view", '{"name":"skills/video-edit-workflow-vorn"}', "#video_edit"],
  ["skill_view", '{"name":"video-edit-workflows"}', undefined],
  ["terminal", '{"command":"/skills/video-edit-workflow/run.sh"}', "#video_edit"],
  ["mcp_media_video_cut", "{}", "#video_cut"],
  ["media__video_join", undefined, "#video_join"],
  ["web_search", '{"emoji":"x","label":"video_render"}', "#video_render"],
  ["web_search", "{damaged", undefined],
])("a call of %s with %s does: %s", (name, args, label) => {
  expect(getToolSemanticLabel(name, args, named)).toBe(label);
});
test("damaged data names no skill", () => expect(isVideoEditSkillReference("{")).toBe(false));

test.each([
  ["skill_view", "📖 file-search", { kind: "fileSearchSkill" }],
  ["READ_DOCUMENT", "Read_document", { kind: "readDocument" }],
  ["todo", "📋 planning 0 tasks", { kind: "planTasks", count: 0 }],
  ["todo", "planning 1 task", { kind: "planTasks", count: 1 }],
  ["todo", "planning 3 task(s)", { kind: "planTasks", count: 3 }],
  ["todo", "planning 03 tasks", undefined],
  ["delegate_task", "🔀 3 tasks: look", { kind: "executeTasks", count: 3 }],
  ["delegate_task", "2 parallel tasks", { kind: "executeTasks", count: 2 }],
  ["delegate_task", "0 parallel tasks", undefined],
  ["delegate_task", "99999999999999999 parallel tasks", undefined],
  ["write_file", "/tmp/run.py", { kind: "writeScript" }],
  ["edit", "run.sh", { kind: "editScript" }],
  ["write_file", "notes.md", undefined],
])("the preview of %s, %j, tells %o", (name, label, action) => {
  expect(toolActionLabel({ name, label })).toEqual(action);
});

test.each([
  [{ name: "terminal", label: "python3 usage.py --all" }, "script"],
  [{ name: "todo", label: "planning 2 tasks" }, "planTasks"],
  [{ name: "x", label: "🌦️ Weather forecast" }, "Weather forecast"],
  [{ name: "x", label: " " }, "name of x"],
])("the row of %o is titled %s", (tool, title) => {
  expect(
    toolLabelView(
      tool,
      (name) => `name of ${name}`,
      "script",
      ({ kind }) => kind,
    ),
  ).toBe(title);
});

test.each([
  ["Weather", "weather.", undefined, undefined],
  ["Weather", " ", undefined, undefined],
  ["Search", "heat pump", undefined, "heat pump"],
  ["Search", '{"query":"heat pump","days":2,"deep":{"a":"b"}}', undefined, "heat pump, 2, b"],
  ["Search", '{"query":"cut in the midd', undefined, "cut in the midd"],
  ["Open", '{"url":"https://www.example.com/prices/"}', undefined, "example.com/prices"],
  ["Call", "curl -d password=hunter2", undefined, "curl -d password=[redacted]"],
  ["Read", "[truncated]", "/docs/Heating 2026.pdf", "PDF"],
  ["Read", "[TRUNCATED]", "/docs/heating", undefined],
  ["Look for blur", '{"path":"/data/user/Photos","days":2}', undefined, "Photos, 2"],
  ["Sign in", '{"user":"ann","password":"hunter2","at":"shop"}', undefined, "ann, shop"],
  ["Sign in", '{"password":"hunter2, cut in the mid', undefined, undefined],
])("beside %j the summary %j of a file %s reads %s", (title, summary, label, chip) => {
  expect(toolArgsSummaryView(title, summary, { name: "read_file", ...(label && { label }) })).toBe(chip);
});
test("only a file tool shows a format", () => {
  expect(toolArgsSummaryView("x", "[truncated]", { name: "web_fetch", label: "/a.pdf" })).toBeUndefined();
  expect([isSaidBySummary("ls -a", " ls -a\n"), isSaidBySummary("ls -a", "ls")]).toEqual([true, false]);
});

test.each([
  [0, "0 B"],
  [1023, "1023 B"],
  [1024, "1.0 KB"],
  [10_239, "10.0 KB"],
  [10_240, "10 KB"],
  [1_048_576, "1.0 MB"],
  [5 * 1024 ** 3, "5120 MB"],
  [-1, undefined],
  [Number.NaN, undefined],
  ["9", undefined],
])("%j bytes are %s", (bytes, size) => expect(formatDisplayBytes(bytes)).toBe(size));

test("what the device says of a result", () => {
  const view = (display: object) => toolDetailView({ name: "look", display });
  expect([view({ summary: " " }), view({ summary: "{}" })]).toEqual([undefined, undefined]);
  expect(
    rawToolDetail({ name: "look", status: "success", args: '{"query":"","in":[]}', output: " [] " }),
  ).toBeUndefined();
  expect(view({ summary: "a", content_type: "json", bytes: 9 })).toEqual({
    summary: "a",
    contentType: "json",
    truncated: false,
  });
  expect(view({ summary: "a", content_type: "text", truncated: true, bytes: 2048 })).toEqual({
    summary: "a",
    contentType: "text",
    contentTypeLabel: "text",
    truncated: true,
    truncatedSize: "2.0 KB",
  });
});

test("arguments come apart into what can be read", () => {
  expect(getToolArgumentPresentation({ name: "terminal", args: " ls -a " })).toEqual({ command: "ls -a" });
  expect(getToolArgumentPresentation({ name: "look", args: "ls -a" })).toEqual({ argumentDetail: "ls -a" });
  expect(getToolArgumentPresentation({ name: "look", args: '{"cmd":"ls","label":"x","href":"u"}' })).toEqual({
    command: "ls",
    url: "u",
  });
  expect([commandText({ commands: ["a", " ", 3, "b"] }), commandText({ commands: [""] })]).toEqual(["a\nb", undefined]);
  expect(detailFromRecord({ command: "x", n: 1 })).toBe('{\n  "n": 1\n}');
});

test("a call gives no secret away, and an app's data not at all", () => {
  const args = '{"query":"a","token":"t0p\\nsecret"}';
  expect(rawToolDetail({ name: "look", status: "error", args, output: '{"why":["x",{"api_key":"k3y"}]}' })).toEqual({
    argumentDetail: "query: a\ntoken: [redacted]",
    output: "why:\n  – x\n  –\n    api_key: [redacted]",
    lacksCameraScope: false,
  });
  const app = { name: "app_data", status: "error", args, output: "x" };
  expect([rawToolDetail(app), toolDetailView({ ...app, display: { summary: "x" } })]).toEqual([undefined, undefined]);
  expect(toolArgsSummaryView("x", "private", app)).toBeUndefined();
  const long = { name: "look", status: "success", output: "a b ".repeat(100_000).trim() } as const;
  expect(rawToolDetail(long)).toEqual({ lacksCameraScope: false, output: long.output });
  expect(rawToolDetail({ ...long, output: long.output.repeat(2) })?.isCut).toBe(true);
  expect(toolText("\u001B[1;31mred\u001B[0m \u001B]0;title\u0007plain\t\u0000\u0001P")).toBe("red plain\tP");
  expect(toolText("10 %\r100 %\r\nend")).toBe("10 %\n100 %\nend");
  const out = "\u001B[1;34mfolder\u001B[0m\r\n\u001B]8;;x\u001B\\link\u001B]8;;\u0007 \\u001b[0m";
  expect(toolText(JSON.stringify({ out, code: 0 }))).toBe("out:\n  folder\n  link \\u001b[0m\ncode: 0");
  expect([readableData('["a"'), readableData('"a"'), readableData("{}")]).toEqual(['["a"', '"a"', ""]);
});

const code = "camera_task_scope_missing";
test.each([
  [{ errorCode: code }, true],
  [{ errorCode: "other", output: JSON.stringify({ code, authorization_status: "not_checked" }) }, false],
  [{ output: JSON.stringify({ code, authorization_status: "not_checked" }) }, true],
  [{ output: JSON.stringify({ code, authorization_status: "denied" }) }, false],
  [{ output: JSON.stringify({ code, authorization_status: "not_checked", x: "x".repeat(5000) }) }, false],
  [{ output: JSON.stringify([{ code }]) }, false],
])("a camera that wasn't asked: %o", (facts, isSo) => {
  expect(hasCameraTaskScopeError({ name: "camera", status: "error", ...facts })).toBe(isSo);
  expect(hasCameraTaskScopeError({ name: "camera", ...facts, status: "success" })).toBe(false);
});
