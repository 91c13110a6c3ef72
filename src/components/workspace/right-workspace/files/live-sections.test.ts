import { expect, test } from "vitest";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { LiveSections, mergeSections } from "./live-sections.ts";

const file = (path: string, mtime: number) => ({ path, name: path.slice(1), size: 1, mtime });
let made = 0;
const message = (...files: object[]) =>
  ({
    chatAttachments: [{ id: `a${made++}`, kind: "content.media", v: 1, payload: { source: "produced", items: files } }],
  }) as unknown as Message;
const conversation = (id: string, agentId: string, updatedAt: number) =>
  ({ id, agentId, title: id.toUpperCase(), updatedAt }) as Conversation;

test("an agent's files come from its conversations, known to the list or told by their id, the newest of a path once", () => {
  const live = new LiveSections();
  const messages = {
    known: [message(file("/x", 1)), message(file("/x", 9), file("/y", 5), { path: "/z" })],
    "morvane:u:a:1": [message(file("/w", 20))],
    others: [message(file("/v", 1))],
    empty: [{} as Message],
  };
  const conversations = {
    a: [conversation("known", "a", 7), conversation("empty", "a", 8)],
    b: [conversation("others", "b", 9)],
  };
  const sections = live.read("a", messages, conversations);
  expect(sections).toEqual([
    { session_id: "morvane:u:a:1", session_title: "", updated_at: 20, files: [file("/w", 20)] },
    { session_id: "known", session_title: "KNOWN", updated_at: 9, files: [file("/x", 9), file("/y", 5)] },
  ]);
  // Whoever shows them has nothing to do while the agent writes on.
  const written = { ...messages, known: [...messages.known, { content: "word" } as Message] };
  expect(live.read("a", written, conversations)).toBe(sections);
  const made = { ...messages, known: [...messages.known, message(file("/new", 30))] };
  expect(live.read("a", made, conversations)[0]?.files[0]).toEqual(file("/new", 30));
});

test("a live file replaces the listed one in its place, and new ones follow", () => {
  const section = (id: string, at: number, ...files: ReturnType<typeof file>[]) => ({
    session_id: id,
    session_title: id,
    updated_at: at,
    files,
  });
  const listed = [section("a", 5, file("/1", 1), file("/2", 1)), section("b", 4, file("/3", 1))];
  const live = [section("b", 9, file("/4", 2)), section("a", 3, file("/1", 8)), section("c", 6, file("/5", 1))];
  expect(mergeSections(listed, live)).toEqual([
    section("b", 9, file("/3", 1), file("/4", 2)),
    section("c", 6, file("/5", 1)),
    section("a", 5, file("/1", 8), file("/2", 1)),
  ]);
  expect(mergeSections(listed, [])).toBe(listed);
  // A device that counts in seconds has listed what is newer than an open conversation.
  const [old, now] = [1_785_000_000_000, 1_786_000_000];
  const mixed = mergeSections([section("new", now), section("old", now - 2_000_000)], [section("old", old)]);
  expect(mixed).toEqual([section("new", now), section("old", old)]);
});
