import { cleanup, render } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import "#src/stores/chat/all-flows.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { ConversationView } from "./conversation-view.tsx";
import { useConversationHistory } from "./use-conversation-history.ts";

const CONV = "morvane:u1:main:a";

function AppChat() {
  const history = useConversationHistory("main", CONV);
  return <ConversationView agentId="main" conversationId={CONV} entryId="app_sidebar" history={history} />;
}

test("a message that is sent once more leaves from the place where it was written", async () => {
  const initial = useChatStore.getState();
  onTestFinished(() => useChatStore.setState(initial, true));
  onTestFinished(cleanup);
  const retryMessage = vi.fn(() => Promise.resolve());
  const failed = { id: "m1", role: "user", content: "Hello", createdAt: "", userStatus: "failed" } as const;
  useChatStore.setState({ messagesByConv: { [CONV]: [failed] }, activeConversationId: CONV, retryMessage });
  const view = render(<AppChat />);
  (await view.findByRole("button", { name: "Try again" })).click();
  expect(retryMessage.mock.calls).toEqual([["m1", "main", "app_sidebar"]]);
});
