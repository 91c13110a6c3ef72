import { cleanup, renderHook } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { again } from "#src/services/page/again.ts";
import "#src/stores/chat/all-flows.ts";
import { markConversationActivity } from "#src/stores/chat/sessions/news.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useSeenConversation, useSeenConversations } from "./use-seen-conversation.ts";

afterEach(() => {
  cleanup();
  useChatStore.setState(useChatStore.getInitialState(), true);
});

test("a chat is seen when the one beside it closes, also when that closes late", () => {
  let seen: readonly string[] = [];
  useChatStore.setState({ setConversationsInView: (ids) => void (seen = ids) });
  const show = (id: string) => renderHook(() => useSeenConversation(id));
  const page = show("chat");
  const drawer = show("about a task");
  const before = seen;
  drawer.unmount();
  const after = seen;
  const next = show("next page");
  page.unmount();
  const late = seen;
  const windows = renderHook(() => useSeenConversations(["in the office", "another there"]));
  const together = seen;
  next.unmount();
  windows.unmount();
  expect([before, after, late, together, seen]).toEqual([
    ["about a task"],
    ["chat"],
    ["next page"],
    ["next page", "in the office", "another there"],
    [],
  ]);
});

test("an answer that nobody looks at stays unread, and is read as soon as somebody does", () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  onTestFinished(again(5000, () => {}));
  const hasFocus = vi.spyOn(document, "hasFocus");
  onTestFinished(() => hasFocus.mockRestore());
  const id = "morvane:u1:main:tides";
  renderHook(() => useSeenConversation(id));
  const isRead = () => useChatStore.getState().conversationsByAgent["main"]?.[0]?.isRead !== false;
  const answer = () => {
    markConversationActivity("main", id, "High tide at 14:10.");
    return isRead();
  };
  const comesBack = (how: string) => {
    window.dispatchEvent(new Event(how));
    return isRead();
  };
  const seen = answer();
  hasFocus.mockReturnValue(false);
  const behindOthers = answer();
  hasFocus.mockReturnValue(true);
  const backInFront = comesBack("focus");
  vi.advanceTimersByTime(130_000);
  const whileAway = answer();
  expect([seen, behindOthers, backInFront, whileAway, comesBack("pointermove")]).toEqual([
    true,
    false,
    true,
    false,
    true,
  ]);
});
