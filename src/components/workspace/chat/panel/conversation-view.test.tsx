import { act, cleanup, render } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import "#src/stores/chat/all-flows.ts";
import { bindDeviceErrorScope, knowUpgradesFrom, LocalTransportError } from "#src/services/local-server/index.ts";
import { chatFlows } from "#src/stores/chat/flows.ts";
import { recordFailure } from "#src/stores/chat/history/failures.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { ConversationView } from "./conversation-view.tsx";
import { useConversationHistory } from "./use-conversation-history.ts";

const CONV = "morvane:u1:main:a";

function AppChat() {
  const history = useConversationHistory("main", CONV);
  return <ConversationView agentId="main" conversationId={CONV} entryId="app_sidebar" history={history} />;
}

/** The chat as it is when the page begins, and again after the test. */
function openChat(state: Partial<ReturnType<typeof useChatStore.getState>>) {
  const initial = useChatStore.getInitialState();
  onTestFinished(() => useChatStore.setState(initial, true));
  onTestFinished(cleanup);
  useChatStore.setState({ ...initial, activeConversationId: CONV, ...state }, true);
}
const failed = { id: "m1", role: "user", content: "Hello", createdAt: "", userStatus: "failed" } as const;

test("a message that is sent once more leaves from the place where it was written", async () => {
  const retryMessage = vi.fn(() => Promise.resolve());
  openChat({ messagesByConv: { [CONV]: [failed] }, retryMessage });
  const view = render(<AppChat />);
  (await view.findByRole("button", { name: "Try again" })).click();
  expect(retryMessage.mock.calls).toEqual([["m1", "main", "app_sidebar"]]);
});

test("a chat that was cleared elsewhere says so above what came later, and doesn't look new", async () => {
  const [clearedAt, heardAt] = [new Date(2027, 0, 2, 14, 20), new Date(2027, 0, 2, 18, 5)];
  const lastAt = clearedAt.getTime() - 60_000;
  openChat({ messagesByConv: { [CONV]: [] }, clearedByConv: { [CONV]: { heardAt: heardAt.getTime(), lastAt } } });
  const view = render(<AppChat />);
  await view.findByText(/^Earlier messages were cleared · .*18:05$/);
  const later = { ...failed, id: "hist-7", userStatus: "read", createdAt: clearedAt.toISOString() } as const;
  act(() => useChatStore.setState({ messagesByConv: { [CONV]: [failed, later] } }));
  const divider = await view.findByText(/^Earlier messages were cleared · .*14:20$/);
  expect(divider.compareDocumentPosition(view.getAllByText("Hello")[0]!)).toBe(Node.DOCUMENT_POSITION_FOLLOWING);

  const old = { ...later, id: "hist-3", createdAt: new Date(lastAt).toISOString() };
  act(() => useChatStore.setState({ messagesByConv: { [CONV]: [old, later] } }));
  expect(view.queryByText(/^Earlier messages were cleared/)).toBeNull();

  // The clock of this computer is behind that of the device.
  const behind = { heardAt: heardAt.getTime(), lastAt: heardAt.getTime() + 60_000 };
  act(() => useChatStore.setState({ messagesByConv: { [CONV]: [] }, clearedByConv: { [CONV]: behind } }));
  await view.findByText(/^Earlier messages were cleared · .*18:05$/);
});

test("while the device is being updated, what failed says so: a message, and a history", async () => {
  const begun = Date.now() - 1000;
  onTestFinished(knowUpgradesFrom(() => ({ receivedAt: begun, startedAt: begun })));
  const cause = new LocalTransportError("", "connection_refused", "connect", 0, false);
  bindDeviceErrorScope(cause, { deviceSn: "MVT1", isStale: () => false });
  openChat({ messagesByConv: { [CONV]: [{ ...failed, userStatus: "sending" }] } });
  chatFlows.markUserMessageFailed(CONV, "m1", undefined, cause);
  const view = render(<AppChat />);
  await view.findByText(/is installing an update/);

  useChatStore.setState({ messagesByConv: {} });
  act(() => void recordFailure(CONV, cause));
  await view.findByRole("button", { name: "Try again" });
  await view.findByText(/is installing an update/);
});
