import { expect, test } from "vitest";
import { assertChatEntry } from "#src/utils/chat/chat-entry-registry.ts";
import { mergeFailedSendDraft } from "#src/utils/chat/composer-keys.ts";
import {
  assertChatSendContext,
  buildAppSidebarContext,
  buildContextLibraryContext,
  buildCreationRecommendationContext,
  contextLibraryFromAttachments,
  entryMetadataFromContext,
  hasAppSidebarElement,
  mergeChatSendContext,
} from "#src/utils/chat/context.ts";
import { isGuideWelcomeTrigger } from "#src/utils/chat/guide-welcome.ts";
import type { ChatContextEntry, ChatSendContextKind, Message } from "#src/utils/chat/timeline/records.ts";
import { canSteerQueuedMessage, getChatComposerState } from "#src/utils/chat/turn-intent.ts";

/** An entry whose reference takes exactly so many bytes. */
const sized = (kind: ChatSendContextKind, bytes: number): ChatContextEntry => ({
  kind,
  ref: { x: "x".repeat(bytes - 8) },
});
const library = (count: number, path = "/a") =>
  buildContextLibraryContext({ items: Array.from({ length: count }, () => ({ path, type: "file" })) });

test.each<[string, ChatContextEntry[], string | undefined]>([
  ["the largest guide reference", [sized("guide_ai", 8192)], undefined],
  ["one byte more", [sized("guide_ai", 8193)], "reference exceeds"],
  ["too many paths", [sized("attachment_paths", 257)], "reference exceeds"],
  ["bytes, not characters", [{ kind: "attachment_paths", ref: { x: "é".repeat(125) } }], "reference exceeds"],
  ["more than the whole may take", [sized("guide_ai", 12_288)], "context exceeds"],
  ["a fifth entry, before any is looked at", Array.from({ length: 5 }, () => library(1)), "context exceeds"],
  ["the same kind twice", [library(1), library(1)], "duplicate"],
  ["a reference that is a list", [{ kind: "guide_ai", ref: [] as never }], "Invalid chat context"],
  ["eight items", [library(8)], undefined],
  ["nine items", [library(9)], "library items"],
  ["a path of 1024 characters", [library(1, "p".repeat(1024))], undefined],
  ["a path of 1025 characters", [library(1, "p".repeat(1025))], "library items"],
])("context: %s", (_, context, refusal) => {
  const check = () => assertChatSendContext(context);
  if (refusal) expect(check).toThrow(refusal);
  else expect(check).not.toThrow();
});

test("merged context is a copy, holds equal entries once and refuses to choose between different ones", () => {
  const source = library(1);
  const merged = mergeChatSendContext([source], undefined, [library(1)]);
  source.ref["items"] = [];
  expect(merged).toEqual([library(1)]);
  expect(() => mergeChatSendContext([library(1)], [library(2)])).toThrow("Conflicting chat context kind");
});

test("library items come once per path, and a path is one thing only", () => {
  const item = (path: string, contextLibraryType?: "file" | "folder") => ({
    type: "file",
    name: "a",
    path,
    ...(contextLibraryType && { contextLibraryType }),
  });
  expect(contextLibraryFromAttachments([item("/a"), item(" ", "file")])).toBeUndefined();
  expect(contextLibraryFromAttachments([item("/a", "file"), item(" /a ", "file")])).toEqual(library(1));
  expect(() => contextLibraryFromAttachments([item("/a", "file"), item("/a ", "folder")])).toThrow(
    "Conflicting context library path type",
  );
});

const answer = buildCreationRecommendationContext({ proposal_id: "p", action: "create" });
const sidebar = buildAppSidebarContext({ app_name: "tides", element: { tag: "button", text: "Go" } });

test("old messages tell by their context where they came from", () => {
  expect(entryMetadataFromContext([library(1), answer, sidebar])).toEqual({
    entryId: "app_sidebar",
    action: "creation_recommendation",
  });
  expect(entryMetadataFromContext(undefined)).toEqual({ entryId: "main" });
  expect(hasAppSidebarElement([sidebar])).toBe(true);
  expect(hasAppSidebarElement([buildAppSidebarContext({ app_name: "Tides!", element: { tag: "a", text: "" } })])).toBe(
    false,
  );
});

test.each<[string, Parameters<typeof assertChatEntry>[1], string | undefined]>([
  ["app_sidebar", { context: [sidebar, answer], action: "creation_recommendation", hasQuotes: true }, undefined],
  ["app_sidebar", { context: [library(1)], action: "x" }, "app_sidebar cannot send context kind context_library"],
  ["main", { context: [answer] }, "main cannot send context kind creation_recommendation"],
  ["main", { action: "toString" }, "main cannot send action toString"],
  ["guide_ai", { hasGoal: true, hasResponseMode: true }, "guide_ai lacks capability response_mode"],
  ["toString", {}, "Unknown chat entry id"],
])("entry %s with %j", (entryId, input, refusal) => {
  const check = () => assertChatEntry(entryId, input);
  if (refusal) expect(check).toThrow(refusal);
  else expect(check).not.toThrow();
});

const host: Message = { id: "h", role: "agent", content: "", createdAt: "", turnId: "t", agentStatus: "streaming" };
const awaitingApproval = { approvalId: "a", lastReplyOutcome: "unmatched_approval" } as const;

test.each([
  ["nothing runs", undefined, [host], { mode: "send" }],
  ["the turn has no name yet", "pending-m1", [host], { mode: "queue" }],
  ["the agent works", "t", [host], { mode: "queue", turnId: "t" }],
  [
    "the agent asks",
    "t",
    [{ ...host, awaitingClarify: { clarifyId: "" }, awaitingQuestionItemId: "i" }, host],
    { mode: "answer", turnId: "t", questionItemId: "i" },
  ],
  [
    "the agent didn't understand the approval",
    "t",
    [{ ...host, awaitingApproval }],
    { mode: "answer", turnId: "t", replyHint: "unmatched" },
  ],
  ["the question was stopped", "t", [{ ...host, awaitingApproval, aborted: true }], { mode: "queue", turnId: "t" }],
] as const)("Send, while %s", (_, turnId, messages, expected) => {
  expect(getChatComposerState(turnId, messages)).toEqual(expected);
});

const queued: Message = { id: "m", role: "user", content: "Hurry", createdAt: "", userStatus: "queued" };

test.each<[string, Partial<Message>, boolean]>([
  ["plain text", {}, true],
  ["the place it was written in", { context: [buildAppSidebarContext({ app_name: "tides" })] }, true],
  ["a picked element", { context: [sidebar] }, false],
  ["a quote", { quotes: [{ role: "user", text: "a" }] }, false],
  ["blanks only", { content: " " }, false],
  ["a steer on its way", { steerPendingAt: 1 }, false],
])("a queued message steers with %s: %s", (_, more, expected) => {
  expect(canSteerQueuedMessage({ ...queued, ...more })).toBe(expected);
});

test("the guide's welcome carries its session and nothing else", () => {
  const guide = (id: string): ChatContextEntry => ({ kind: "guide_ai", ref: { onboarding_session_id: id } });
  expect(isGuideWelcomeTrigger({ context: [guide("s")], attachments: [] })).toBe(true);
  for (const other of [
    { context: [guide(" ")] },
    { context: [guide("s"), library(1)] },
    { context: [guide("s")], quotes: [{ role: "user", text: "a" }] },
    {},
  ]) {
    expect(isGuideWelcomeTrigger(other)).toBe(false);
  }
});

test("the text of a failed message joins what was typed since, once", () => {
  const merged = mergeFailedSendDraft("typed since", "sent");
  expect([merged, mergeFailedSendDraft(merged, "sent"), mergeFailedSendDraft(" ", "sent")]).toEqual([
    "sent\ntyped since",
    "sent\ntyped since",
    "sent",
  ]);
});
