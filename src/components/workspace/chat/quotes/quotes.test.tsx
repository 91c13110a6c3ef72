import { cleanup, render, screen } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { afterEach, expect, test } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { emptyChatState } from "#src/stores/chat/state.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { QuotedRef } from "#src/utils/chat/timeline/records.ts";
import { ChosenQuotes } from "./chosen-quotes.tsx";
import { MeetingQuoteCard } from "./meeting-quote-card.tsx";

afterEach(() => {
  cleanup();
  useChatStore.setState(emptyChatState());
});

const choose = (...quotes: QuotedRef[]) => {
  useChatStore.setState({ pendingQuotesByConv: { c: quotes } });
  render(
    <KitProvider>
      <ChosenQuotes conversationId="c" />
    </KitProvider>,
  );
};
const chosen = () => (useChatStore.getState().pendingQuotesByConv["c"] ?? []).map(({ text }) => text);

test("a meeting names itself, and can only be opened where there is a way", () => {
  render(
    <>
      <MeetingQuoteCard title="Roof" durationLabel="12:30" />
      <MeetingQuoteCard title="Cellar" onOpen={() => {}} />
    </>,
  );
  const buttons = screen.getAllByRole<HTMLButtonElement>("button");
  expect(buttons.map((button) => [button.getAttribute("aria-label"), button.disabled])).toEqual([
    ["Meeting: Roof, 12:30", true],
    ["Meeting: Cellar", false],
  ]);
});

test("passages are listed, and the keyboard stays in the list while some are taken out", async () => {
  const user = userEvent.setup();
  choose(
    { role: "user", text: "same" },
    { role: "assistant", text: "same" },
    { role: "assistant", text: "", meetingId: "m", meetingTitle: "Roof" },
    { role: "assistant", text: "last", localMsgId: "1" },
  );
  await user.click(screen.getByRole("button", { name: "3 quotes" }));
  expect(screen.getAllByRole("button", { name: /^Go to/ }).map((button) => button.getAttribute("aria-label"))).toEqual([
    "Go to quote 1 (You)",
    "Go to quote 2 (Agent)",
    "Go to quote 3 (Agent)",
  ]);
  await user.click(screen.getByRole("button", { name: "Remove quote 2 (Agent)" }));
  expect(chosen()).toEqual(["same", "", "last"]);
  expect(document.activeElement?.getAttribute("aria-label")).toBe("Remove quote 2 (Agent)");
  await user.keyboard("{Enter}");
  expect(document.activeElement?.getAttribute("aria-label")).toBe("Remove quote 1 (You)");
  await user.keyboard("{Enter}");
  expect([chosen(), useChatStore.getState().composerFocusRequest]).toEqual([[""], { composerKey: "c" }]);
  await user.click(screen.getByRole("button", { name: "Remove quote 1 (Meeting)" }));
  expect(chosen()).toEqual([]);
});
