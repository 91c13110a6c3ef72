import { expect, test } from "vitest";
import { parseCameraEvidenceWindow } from "./camera/evidence-window.tsx";
import { parseCameraReport } from "./camera/camera-report.ts";
import { parseSessionPreview } from "./session/session-log.ts";
import { sessionTitle } from "./session/session-title.ts";
import { foldSessionWindows } from "./session/use-session-data.ts";

const line = (type: string, payload: object) => JSON.stringify({ type, timestamp: "2026-05-01T10:00:00Z", payload });
const head = line("session_meta", { id: "s1", cwd: "/work", base_instructions: { text: "Be kind" } });
const said = (role: string, content: unknown) => line("response_item", { type: "message", role, content });
const log = [
  head,
  said("user", "Hello"),
  line("event_msg", { message: "Hello" }),
  said("assistant", [{ type: "output_text", text: "Hi" }, { type: "image" }, { type: "text", text: "there" }]),
].join("\n");

test("a session's log is read window by window, and one bad line makes it a text", () => {
  const session = parseSessionPreview("a.jsonl", log);
  expect(session).toMatchObject({
    metadata: [
      ["id", "s1"],
      ["timestamp", "2026-05-01T10:00:00Z"],
      ["cwd", "/work"],
    ],
    instructions: "Be kind",
    messages: [
      { role: "user", text: "Hello" },
      { role: "assistant", text: "Hi\n\nthere" },
    ],
  });
  const windows = log.match(/[^]{1,50}/g) ?? [];
  let fold: ReturnType<typeof foldSessionWindows> | undefined;
  for (let read = 1; read <= windows.length; read++)
    fold = foldSessionWindows(fold, "a", windows.slice(0, read), read === windows.length);
  expect(fold?.state).toMatchObject({ status: "session", messages: session?.messages });
  expect(foldSessionWindows(undefined, "a", windows.slice(0, 1), false).state.status).toBe("pending");
  expect(foldSessionWindows(fold, "a", [...windows, "\n{"], true).state.status).toBe("rejected");
  expect(parseSessionPreview("a.json", `[${log.replaceAll("\n", ",")}]`)?.messages).toHaveLength(2);
  for (const [name, text] of [
    ["a.jsonl", `${said("user", "x")}\n${head}`],
    ["a.txt", log],
    ["a.json", '{"a":1}'],
  ] as const)
    expect(parseSessionPreview(name, text)).toBeUndefined();
});

test("a log whose every turn names its session is one, too", () => {
  const turn = (type: string, content: unknown, more = {}) =>
    JSON.stringify({ type, sessionId: "s2", cwd: "/work", message: { role: type, content }, ...more });
  const turns = [
    JSON.stringify({ type: "queue-operation", operation: "enqueue", sessionId: "s2" }),
    JSON.stringify({ type: "summary", summary: "A greeting" }),
    turn("user", "Hello"),
    turn("user", "<caveat>", { isMeta: true }),
    turn("assistant", [
      { type: "tool_use", name: "look" },
      { type: "text", text: "Hi" },
    ]),
    turn("user", [{ type: "tool_result", content: "found" }]),
  ];
  expect(parseSessionPreview("a.json", `[${turns.join()}]`)).toEqual(parseSessionPreview("a.jsonl", turns.join("\n")));
  const events = Array.from({ length: 2000 }, () => JSON.stringify({ type: "measured", degrees: 21 }));
  expect(foldSessionWindows(undefined, "a", [events.join("\n")], false).state.status).toBe("rejected");
  expect(parseSessionPreview("a.jsonl", turns.join("\n"))).toMatchObject({
    metadata: [
      ["id", "s2"],
      ["cwd", "/work"],
    ],
    messages: [
      { role: "user", text: "Hello" },
      { role: "assistant", text: "Hi" },
    ],
  });
});

test("sessions are told apart by their project, the first words and the day", () => {
  const codex = [head, said("user", "<environment_context>"), said("user", "Mend the door\nplease")].join("\n");
  const seenAt = (day: string) => sessionTitle(`${codex}\n{"type":"respo`, Date.parse(day));
  expect(seenAt("2026-05-03")).toEqual({ project: "work", words: "Mend the door", day: "May 1" });
  // There may be one of the same day a year later.
  expect(seenAt("2027-05-03")?.day).toBe("May 1, 2026");
  expect(sessionTitle('{"type":"user","name":"Ada"}\n')).toBeUndefined();
});

const FOLDER = "/data/agents/main/output/door";
const REPORT = `${FOLDER}/camera-${"0a".repeat(16)}-events.json`;
const second = (at: number) => `2026-05-01T10:00:${String(at).padStart(2, "0")}Z`;
const sheet = {
  path: `${FOLDER}/camera-x_1.jpg`,
  bytes: 9,
  frame_times: [second(1), second(1), second(9)],
  cell_indices: [0, 2, 3],
};
const report = (changes: { report?: object; sheet?: object; context?: object } = {}) => {
  const sample_context = {
    kind: "sampled_context",
    requested_start: second(0),
    requested_end: second(30),
    sheets: [{ ...sheet, ...changes.sheet }],
    ...changes.context,
  };
  const events = [{ event_id: "e1", occurred_at: second(4), sample_context }];
  return JSON.stringify({ events, created_events: 1, analysis_complete: true, ...changes.report });
};

test("a camera's report is read only when all of it is in order", () => {
  expect(parseCameraReport(REPORT, report())).toMatchObject({
    complete: true,
    events: [{ id: "e1", sheets: [{ cells: [0, 2, 3], cellCount: 4 }] }],
  });
  const faults = [
    report({ report: { created_events: 2 } }),
    report({ report: { events: [] } }),
    report({ sheet: { cell_indices: [0, 2, 1] } }),
    report({ sheet: { cell_indices: [0, 2, 4] } }),
    report({ sheet: { frame_times: [second(2), second(1), second(9)] } }),
    report({ sheet: { path: `${FOLDER}/in/camera-x.jpg` } }),
    report({ sheet: { path: `${FOLDER}/../camera-x.jpg` } }),
    report({ context: { requested_end: second(31) } }),
  ];
  expect(faults.map((fault) => parseCameraReport(REPORT, fault))).toEqual(faults.map(() => undefined));
  for (const path of [REPORT.replace("output", "input"), REPORT.replace("/door", "/../door"), REPORT.toUpperCase()])
    expect(parseCameraReport(path, report())).toBeUndefined();
});

test("the time that a camera was asked for is told with what is missing of it", () => {
  const window = (actual_end: string, more = {}) =>
    parseCameraEvidenceWindow({
      requested_start: second(0),
      requested_end: second(30),
      actual_start: second(0),
      actual_end,
      ...more,
    });
  expect(window(second(30))).toMatchObject({ incomplete: false });
  expect(window(second(20), { incomplete_reason: "odd" })).toMatchObject({
    incomplete: true,
    reason: "notifications.cameraWindow.missingFrames",
  });
  expect([window(second(31)), window("soon"), parseCameraEvidenceWindow(null)]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
});
