import { act, cleanup, render, renderHook, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test } from "vitest";
import {
  clearAllTurnCancelling,
  clearTurnCancelling,
  markTurnCancelling,
} from "#src/stores/chat/endings/cancelling.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { AppActivity, Message, ToolRecord } from "#src/utils/chat/timeline/records.ts";
import { timelineRowsView } from "#src/utils/chat/timeline/views/rows.ts";
import { useChatDisclosureStore } from "#src/stores/chat/view-state/disclosure.ts";
import { ItemTimeline } from "./item-timeline.tsx";
import { StreamingBodyMarkdown, StreamingInlineThinking } from "./streaming-body.tsx";
import { useStreamingResetVersion } from "./streaming-text.ts";
import { useTurnCancelling } from "./use-turn-cancelling.ts";

const scope = { accountId: "u", deviceSn: "A", sessionId: "s" };

afterEach(() => {
  cleanup();
  useChatDisclosureStore.getState().reset();
  useChatStore.setState({ streamingByMsgId: {} });
  clearAllTurnCancelling();
});

const text = (itemId: string, words: string, facts = {}): AppActivity => ({
  kind: "text",
  id: itemId,
  itemId,
  text: words,
  status: "done",
  ...facts,
});
const tool = (itemId: string, facts: Partial<ToolRecord> = {}): AppActivity => ({
  kind: "tool",
  id: itemId,
  itemId,
  tool: {
    name: "read_file",
    status: "success",
    source: { kind: "builtin", id: "files", label: "Household" },
    displayArgs: { args_summary: `${itemId}.pdf` },
    ...facts,
  },
});

type Looks = { expanded?: boolean; terminal?: boolean; replies?: Message[]; hostText?: string };

function Timeline({ steps, expanded = true, terminal = true, replies, hostText }: Looks & { steps: AppActivity[] }) {
  return (
    <ItemTimeline
      model={timelineRowsView({ hostBody: false, replies }, steps)}
      expanded={expanded}
      hostText={hostText}
      turn={{ terminal, messageId: "h", turnKey: "t", scope, renderReply: ({ content }) => <q>{content}</q> }}
    />
  );
}
const words = () => document.body.textContent.replaceAll(/\s+/g, " ").trim();

test.each([
  [false, /chat so far/],
  [true, /^High\.$/],
])("nothing is summed up any more when the turn is over: %s", (terminal, shown) => {
  const summing: AppActivity = { kind: "context_compaction", id: "c", status: "running", message: "" };
  render(<Timeline steps={[summing, text("a", "High.")]} terminal={terminal} />);
  expect(words()).toMatch(shown);
});

test.each([
  [{ status: "failed" }, "A helper didn’t finish"],
  [{ status: "failed", goal: "Find the boat" }, "Find the boatA helper didn’t finish"],
  [{ status: "completed", preview: "3 boats" }, "A helper is done · 3 boats"],
])("a helper of which the device says %o reads as a whole", (facts, shown) => {
  render(<Timeline steps={[{ kind: "subagent", id: "s", ...facts }]} />);
  expect(words()).toBe(shown);
});

test("a turn says what it did and what went wrong, in its details too, and folds to the answer and what was said", async () => {
  const user = userEvent.setup();
  const steps = [
    tool("a"),
    tool("b", { status: "error", args: '{"path":"b.pdf","password":"hunter2"}', output: '{"reason":"locked"}' }),
    text("question", "Which month?"),
    tool("c", { name: "mcp_archive_find", source: {}, label: "Archive?token=hunter2", status: "aborted" }),
    text("answer", "It was November."),
  ];
  const replies: Message[] = [
    { id: "m", role: "user", content: "The last one", createdAt: "", replyToItemId: "question" },
  ];
  const { rerender } = render(<Timeline steps={steps} replies={replies} />);
  expect(words()).toBe(
    "Read file 2 timesHousehold1 failedWhich month?The last oneArchive?token=[redacted]c.pdfstoppedIt was November.",
  );

  await user.click(screen.getByText("Read file 2 times"));
  await user.click(screen.getByText("Couldn’t read the file"));
  const details = screen.getByRole("region", { name: "Details: Couldn’t read the file" });
  expect(details.textContent).toBe("path: b.pdf\npassword: [redacted]reason: locked");

  // Rows that come again, in a window or from the history, are as the user left them.
  rerender(<p />);
  rerender(<Timeline steps={steps} replies={replies} />);
  expect(screen.getByRole("region")).toBeDefined();

  rerender(<p />);
  rerender(<Timeline steps={steps} replies={replies} expanded={false} />);
  expect(words()).toBe("Which month?The last oneIt was November.");
});

test("a result says what it is, and how much of it is there", async () => {
  const displayResult = { summary: "## 3 hits", content_type: "markdown", truncated: true, bytes: 2048 };
  render(<Timeline steps={[tool("a", { displayResult })]} />);
  await userEvent.click(screen.getByText("Read a file"));
  const panel = document.querySelector("[data-tool-detail-panel]");
  expect([panel?.getAttribute("data-content-type"), panel?.textContent]).toEqual([
    "markdown",
    "markdownOnly the beginning of 2.0 KB is shown## 3 hits",
  ]);
});

test("the keyboard passes over calls of a group that have nothing to show", async () => {
  const user = userEvent.setup();
  const steps = [tool("a", { output: "1" }), tool("b"), tool("c", { output: "3" }), tool("d")];
  render(
    <>
      <Timeline steps={steps} />
      <button type="button">After</button>
    </>,
  );
  await user.click(screen.getByText("Read file 4 times"));
  const passed = [];
  for (const shift of [false, false, false, true, true, true]) {
    await user.tab({ shift });
    passed.push(document.activeElement?.textContent);
  }
  const [a, c] = ["Read a filea.pdf", "Read a filec.pdf"];
  expect(passed).toEqual([a, c, "After", c, a, "Read file 4 timesHousehold"]);
});

test("an answer whose words the message keeps shows them as they stream, and then as they are stored", () => {
  const streaming = [text("a", "", { status: "streaming", canonicalOmitted: true })];
  const { rerender } = render(<Timeline steps={streaming} terminal={false} />);
  expect(words()).toBe("");
  act(() => useChatStore.setState({ streamingByMsgId: { h: "It was" } }));
  expect(words()).toBe("It was");
  act(() => useChatStore.setState({ streamingByMsgId: {} }));
  rerender(<Timeline steps={[text("a", "", { canonicalOmitted: true })]} hostText="It was May." />);
  expect(words()).toBe("It was May.");
});

test("the last line of a turn that was cut off is shown as it came", async () => {
  const steps = [text("a", "Still to do:\n1. Ask\n2.", { status: "streaming" })];
  const { rerender } = render(<Timeline steps={steps} terminal={false} />);
  expect((await screen.findByRole("list")).textContent).toBe("Ask");
  rerender(<Timeline steps={steps} />);
  expect(document.querySelectorAll("li")).toHaveLength(2);
});

test("older devices think aloud at the beginning of their answer", async () => {
  useChatStore.setState({ streamingByMsgId: { h: "<think>Hm, May?" } });
  render(
    <>
      <StreamingInlineThinking messageId="h" />
      <StreamingBodyMarkdown messageId="h" />
    </>,
  );
  expect(words()).toBe("How it got thereHm, May?");
  act(() => useChatStore.setState({ streamingByMsgId: { h: "<think>Hm, May?</think>\n\nNo, June." } }));
  expect(words()).toBe("How it got thereHm, May?No, June.");
});

test("an answer that starts over is noticed, however fast the new one comes", () => {
  const stream = (messageId: string, ...texts: string[]) =>
    act(() => texts.forEach((words) => useChatStore.setState({ streamingByMsgId: { [messageId]: words } })));
  const { result, rerender } = renderHook(({ id, active }) => useStreamingResetVersion(id, "s", active), {
    initialProps: { id: "a", active: false },
  });
  stream("a", "One", "");
  expect(result.current).toBe(0);
  rerender({ id: "a", active: true });
  stream("a", "One", "", "Two");
  stream("a", "", "Three");
  expect(result.current).toBe(2);
  rerender({ id: "b", active: true });
  expect(result.current).toBe(0);
  stream("b", "", "One");
  expect(result.current).toBe(1);
});

test("a turn is being stopped from the press until its end", () => {
  const { result, rerender } = renderHook(({ active }) => useTurnCancelling("t", scope, active), {
    initialProps: { active: true },
  });
  act(() => markTurnCancelling("t"));
  expect(result.current).toBe(true);
  rerender({ active: false });
  expect(result.current).toBe(false);
  rerender({ active: true });
  act(() => clearTurnCancelling("t"));
  expect(result.current).toBe(false);
});
