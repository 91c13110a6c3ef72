import { cleanup, screen, waitFor, within } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { attachmentsFromWireList } from "#src/utils/chat/timeline/card-from-wire.ts";
import type { ChatAttachment, Message } from "#src/utils/chat/timeline/records.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { fillStorage } from "#test/support/full-storage.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { AttachmentSlot } from "./attachment-slot.tsx";
import { DISMISS_PREFIX, DISMISSED_FOR_MS, isAttachmentDismissed, useDismissals } from "./dismissal.ts";
import { hasRenderableNotice } from "./notice.ts";
import { readAttachmentPayload } from "./payload.ts";
import { rendersAttachmentInSlot } from "./registry.ts";

const CONV = "morvane:u1:main:a";

beforeEach(() => {
  localStorage.clear();
  useAuthStore.setState({ userInfo: { sub: "u1" } as never });
});
afterEach(() => {
  cleanup();
  useAuthStore.setState(useAuthStore.getInitialState(), true);
  useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true);
  useDismissals.setState(useDismissals.getInitialState(), true);
});

const fromWire = (kind: string, payload: object, more: object = {}): ChatAttachment =>
  attachmentsFromWireList([{ id: kind, kind, state: "active", payload, ...more }])![0]!;
const messageWith = (...chatAttachments: ChatAttachment[]): Message => ({
  id: "m",
  role: "agent",
  content: "",
  createdAt: "",
  turnId: "t",
  chatAttachments,
});

async function show(attachments: ChatAttachment[], more: object = {}) {
  await renderInRouter(
    <main>
      <AttachmentSlot message={messageWith(...attachments)} convId={CONV} {...more} />
    </main>,
  );
  const slot = screen.getByRole("main");
  await waitFor(() => expect(slot.textContent).not.toBe(""));
  return slot;
}

const file = { ref_id: "r", name: "boat.pdf", path: "/data/user/boat.pdf", session_id: "", preview_path: "" };
const found = { ...file, size: 1, mtime: 1, type: "document" };
const memory = { id: "1", source: "USER.md", excerpt: "Likes tea" };
const notice = { code: "provider_timeout", cta: "retry", reason: "", recoverable: true, will_retry: false };

test.each<[string, ChatAttachment, string]>([
  ["a file that was found", fromWire("content.media", { source: "search", items: [found, { name: "x" }] }), "boat.pdf"],
  ["files that the agent made", fromWire("content.media", { source: "produced", items: [found] }), ""],
  ["files for the way only", fromWire("content.media", { source: "tool", items: [{ ...found, role: "working" }] }), ""],
  ["damaged media", fromWire("content.media", { items: "?" }, { fallback_text: "1 file" }), "1 file"],
  ["damaged media without a text", fromWire("content.media", { items: "?" }), ""],
  ["a summary", fromWire("content.summary", { title: "Done", lines: ["a", 1], refs: [] }), "Donea"],
  [
    "messengers beside chats",
    fromWire("content.summary", {
      title: "Chats",
      lines: [],
      refs: [
        { kind: "channel", ref_id: "1", name: "Post" },
        { kind: "session", ref_id: "2", name: "Other" },
      ],
    }),
    "ChatsPost",
  ],
  [
    "memories",
    fromWire("memory.citations", { items: [memory, { ...memory, excerpt: "" }, [], 7] }),
    "Remembered 1 thing",
  ],
  ["no memory", fromWire("memory.saved", { items: "none" }), ""],
  [
    "an agent of the store",
    fromWire("agent-template.recommendation", { template_id: " garden ", title: " Garden ", reason: 7 }),
    "GardenOpen the store",
  ],
  [
    "an agent that was looked at already",
    fromWire("agent-template.recommendation", { template_id: "garden", title: "Garden" }, { state: "accepted" }),
    "Garden",
  ],
  ["an impossible agent", fromWire("agent-template.recommendation", { template_id: "../x", title: "Garden" }), ""],
  [
    "an idea",
    fromWire("artifact.recommendation", { title: "A page", reason: "To share", confidence: 2 }),
    "A pageTo share",
  ],
  ["an idea without a reason", fromWire("artifact.recommendation", { title: "A page" }), ""],
  [
    "services to connect",
    fromWire("connector.connect", { providers: ["google_calendar", 7, "github"] }, { v: 2 }),
    "Google CalendarCalendarConnectGitHubCode and issuesConnectCan’t reach \u2068Your device\u2069. You can do this once it’s back.Not now",
  ],
  ["a messenger without a name", fromWire("channel.connect", { channel_kind: 7 }), ""],
  ["half a notice", fromWire("interactive.notice", { ...notice, recoverable: "yes" }), ""],
  ["a newer kind", fromWire("content.map", {}, { v: 3, fallback_text: "57° N" }), "57° N"],
  ["a newer version", fromWire("content.summary", { lines: [], refs: [] }, { v: 2 }), ""],
  ["a name that every object has", fromWire("constructor", {}, { fallback_text: "?" }), "?"],
])("%s", async (_name, attachment, text) => {
  const sign = fromWire("sign", {}, { fallback_text: "|" });
  const slot = await show([attachment, sign]);
  await waitFor(() => expect(slot.textContent).toBe(`${text}|`));
  expect(rendersAttachmentInSlot(attachment, false, CONV)).toBe(text !== "");
});

test("a card that can't be drawn harms only itself", async () => {
  const warn = vi.spyOn(console, "error").mockImplementation(() => {});
  const broken = { ...fromWire("content.media", {}, { fallback_text: "3 pictures" }) };
  broken.payload = { source: "search", items: [null] };
  const slot = await show([broken, fromWire("memory.citations", { items: [memory] })]);
  await waitFor(() => expect(slot.textContent).toBe("3 picturesRemembered 1 thing"));
  warn.mockRestore();
});

test.each<[string, object, object, string[]]>([
  ["a passing failure", {}, {}, ["Try again", "Close"]],
  ["one that the device tries again itself", { will_retry: true }, {}, ["Close"]],
  ["one that must not be tried again", { code: "content_blocked" }, {}, ["Close"]],
  ["a lost sign-in", { cta: "relogin", code: "session_expired" }, {}, ["Sign in again", "Close"]],
  ["no credits", { cta: "top_up", code: "user_credits_insufficient" }, {}, ["Top up", "Try again", "Close"]],
  [
    "no credits where actions are forbidden",
    { cta: "top_up", code: "user_credits_insufficient" },
    { suppressNoticeActions: true },
    ["Top up"],
  ],
  ["a lost sign-in where actions are forbidden", { cta: "relogin" }, { suppressNoticeActions: true }, []],
  ["a broken stream where actions are forbidden", { code: "stream_read" }, { suppressNoticeActions: true }, []],
  ["another agent", { cta: "open_agent", reason: "scout" }, {}, ["Go to the chat"]],
  [
    "another agent where actions are forbidden",
    { cta: "open_agent", reason: "scout" },
    { suppressNoticeActions: true },
    [],
  ],
])("the ways on from %s", async (_name, changes, more, expected) => {
  const attachment = fromWire("interactive.notice", { ...notice, ...changes });
  const handlers = { onNoticeAction: () => {}, onRetry: async () => {} };
  const slot = await show([attachment, fromWire("sign", {}, { fallback_text: "|" })], { ...handlers, ...more });
  await waitFor(() =>
    expect(
      within(slot)
        .queryAllByRole("button")
        .map((button) => button.textContent || button.getAttribute("aria-label")),
    ).toEqual(expected),
  );
});

test("a notice that was put away stays away, and its failure doesn't come back in another form", async () => {
  const makeRoom = fillStorage();
  const attachment = fromWire("interactive.notice", notice);
  const other = { ...attachment, id: "later" };
  const slot = await show([attachment, other]);
  await waitFor(() => expect(within(slot).getAllByRole("alert")).toHaveLength(2));
  await userEvent.click(within(slot).getAllByRole("button", { name: "Close" })[0]!);
  expect(within(slot).getAllByRole("alert")).toHaveLength(1);
  cleanup();
  makeRoom();
  expect([attachment, other].map((one) => rendersAttachmentInSlot(one, false, CONV))).toEqual([false, true]);
  expect(hasRenderableNotice(messageWith(attachment), "provider_timeout")).toBe(true);
  expect(hasRenderableNotice(messageWith(attachment), "stream_read")).toBe(false);
});

test("a recommendation that was closed stays closed for this account and agent", async () => {
  const payload = { template_id: "garden", title: "Garden" };
  const attachment = fromWire("agent-template.recommendation", payload, { dedup_key: "garden" });
  localStorage.setItem(`${DISMISS_PREFIX}old`, "0");
  localStorage.setItem("morvane_chat_dismiss:other", "1");
  const slot = await show([attachment, fromWire("sign", {}, { fallback_text: "|" })]);
  const close = await within(slot).findByRole("button", { name: "Close" });
  await userEvent.click(close);
  expect(slot.textContent).toBe("|");
  expect(Object.keys(localStorage).toSorted()).toEqual([
    `${DISMISS_PREFIX}["u1","main","agent-template.recommendation","garden"]`,
    "morvane_chat_dismiss:other",
  ]);
  cleanup();
  const again = { ...attachment, id: "again" };
  const isShown = (conv: string) => rendersAttachmentInSlot(again, false, conv);
  expect([CONV, "morvane:u1:main:b", "morvane:u1:scout:a"].map(isShown)).toEqual([false, false, true]);
  useAuthStore.setState({ userInfo: { sub: "u2" } as never });
  expect(isShown(CONV)).toBe(true);
});

test.each([
  [1, true],
  [DISMISSED_FOR_MS - 1, true],
  [DISMISSED_FOR_MS, false],
  [-1, false],
  ["soon", false],
  ["", false],
])("a dismissal %s ms ago counts: %s", (age, expected) => {
  const now = 5_000_000_000_000;
  localStorage.setItem("k", typeof age === "number" ? String(now - age) : age);
  expect(isAttachmentDismissed("k", now)).toBe(expected);
  expect(localStorage.getItem("k") !== null).toBe(expected);
});

test("one bad field of a payload doesn't take the others with it", () => {
  const raw = { code: "x", cta: "buy", recoverable: 1, provider: "p", more: true };
  expect(readAttachmentPayload("interactive.notice", raw)).toEqual({ code: "x", provider: "p" });
});
