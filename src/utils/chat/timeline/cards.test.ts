import { expect, test } from "vitest";
import { attachmentFromWire, browserTakeoverActionFromToolResult } from "./card-from-wire.ts";
import type { AttachmentUpsert } from "./batches.ts";
import type { ChatAttachment, Message } from "./records.ts";
import { reduce } from "./reduce.ts";

const wire = { id: "1", kind: "x", state: "active", payload: { a: 1 } };
const card = (id: string, state = "active"): ChatAttachment => ({ id, kind: "x", v: 1, state, payload: {} });
const host = (id: string, turnId: string, ...cards: string[]): Message => ({
  id,
  role: "agent",
  content: "",
  createdAt: "",
  ...(turnId && { turnId }),
  ...(cards.length > 0 && { chatAttachments: cards.map((one) => card(one)) }),
});

test.each<[string, object, unknown]>([
  ["as it should be", { v: "2", category: "odd" }, { id: "1", kind: "x", state: "active", payload: { a: 1 }, v: 1 }],
  ["a state that nobody knows", { state: "half" }, undefined],
  ["no payload", { payload: [] }, undefined],
  [
    "a broken action beside a good one",
    { actions: [{ id: "go", style: "loud" }, {}] },
    { actions: [{ id: "go" }], actionsMalformed: true },
  ],
  ["actions that are none", { actions: "go" }, { actionsMalformed: true }],
  ["media without items", { kind: "content.media", payload: { source: "produced" } }, { payload: {} }],
  ["media of a newer version", { kind: "content.media", v: 2 }, { payload: { a: 1 } }],
  [
    "a summary with an app that isn't published",
    {
      kind: "content.summary",
      payload: {
        lines: ["a", 1],
        refs: [{ kind: "session", ref_id: "s", name: "S" }, {}],
        results: [{ type: "app", status: "draft" }],
      },
    },
    { payload: { title: "", lines: ["a"], refs: [{ kind: "session", ref_id: "s", name: "S" }], results: [] } },
  ],
  [
    "a summary that leads nowhere",
    { kind: "content.summary", payload: { title: "Done", lines: ["a"], refs: null } },
    { payload: { title: "Done", lines: ["a"], refs: [] } },
  ],
])("a card from the wire: %s", (_, fields, expected) => {
  const read = attachmentFromWire({ ...wire, ...fields });
  if (expected) expect(read).toMatchObject(expected);
  else expect(read).toBeUndefined();
});

test.each([
  ["every file that the turn made", "produced", 40, {}],
  ["only so many that a search found", "search", 24, { truncated: true }],
])("a card shows %s, by names that read as they are", (_, source, shown, more) => {
  const file = { ref_id: "r", path: "/n", session_id: "", preview_path: "", size: 1, mtime: 1 };
  const items = [{}, ...Array.from({ length: 40 }, () => ({ ...file, name: "\u202egpj.exe", type: "odd" }))];
  const read = attachmentFromWire({ ...wire, kind: "content.media", payload: { source, items } })?.payload;
  const expected = Array.from({ length: shown }, () => ({ ...file, name: "gpj.exe", type: "other" }));
  expect(read).toEqual({ source, items: expected, ...more });
});

test.each<[string, Message[], Partial<AttachmentUpsert>, string]>([
  ["its turn's reply takes a new card", [host("a", "t")], { turnId: "t" }, "a:1"],
  ["two replies of the turn", [host("a", "t"), host("b", "t")], { turnId: "t" }, "a: b:"],
  ["one of them is named", [host("a", "t"), host("b", "t")], { turnId: "t", hostId: "b" }, "a: b:1"],
  ["the named reply has no turn yet", [host("a", "")], { turnId: "t", hostId: "a" }, "a:1"],
  ["a replay without a turn, of a known card", [host("a", "t", "1")], { hostId: "a" }, "a:1 resolved"],
  ["a replay without a turn, of a new card", [host("a", "t")], { hostId: "a" }, "a:"],
  ["a replay without a turn, known twice", [host("a", "t", "1"), host("b", "t", "1")], { hostId: "a" }, "a:1 b:1"],
])("where a card goes: %s", (_, messages, where, expected) => {
  const state = expected.includes("resolved") ? "resolved" : "active";
  const next = reduce(messages, { source: "live", attachmentUpserts: [{ attachment: card("1", state), ...where }] });
  const shown = next.map(({ id, chatAttachments = [] }) => {
    return `${id}:${chatAttachments.map((one) => (one.state === "active" ? one.id : `${one.id} ${one.state}`)).join()}`;
  });
  expect(shown.join(" ")).toBe(expected);
  if (JSON.stringify(next) === JSON.stringify(messages)) expect(next).toBe(messages);
});

test.each([
  [{ success: true, ui_hint: { type: "takeover_browser", agent_id: "a", browser_session_id: "s", tab_id: "t" } }, true],
  [{ success: true, ui_hint: { type: "takeover_browser", agent_id: "a", tab_id: "t" } }, false],
  [
    { success: false, ui_hint: { type: "takeover_browser", agent_id: "a", browser_session_id: "s", tab_id: "t" } },
    false,
  ],
])("the offer to take over a tab needs all that names it: %j", (result, offered) => {
  expect(browserTakeoverActionFromToolResult(JSON.stringify(result)) !== undefined).toBe(offered);
});
