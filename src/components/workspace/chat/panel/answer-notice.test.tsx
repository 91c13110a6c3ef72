import { act, cleanup, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import "#src/stores/chat/all-flows.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { AnswerNotice } from "./answer-notice.tsx";

const A = "morvane:u1:main:a";

test("only an answer is told as one, not a message that didn't get out, a failure or what the user stopped", () => {
  onTestFinished(() => {
    cleanup();
    useChatStore.getState().scrub();
  });
  render(<AnswerNotice agentName="Tolv" conversationId={A} />);
  const reply = (turnId: string) => ({ id: turnId, role: "agent" as const, content: "Yes", createdAt: "", turnId });
  const failed = {
    ...reply("t3"),
    errorRecovery: { code: "busy", channel: "C", reason: "Too busy", errorType: "retryable" as const },
  };
  const unknown = { ...reply("t5"), agentStatus: "error" as const, content: "That didn’t work." };
  const replies = [reply("t1"), failed, { ...reply("t4"), aborted: true }, unknown];
  act(() => useChatStore.setState({ messagesByConv: { [A]: replies } }));
  const heard = ["t1", "pending-m1", "t2", "t3", "t4", "t5"].map((turnId) => {
    act(() => useChatStore.setState({ turnIdBySession: new Map([[A, turnId]]) }));
    act(() => useChatStore.setState({ turnIdBySession: new Map() }));
    return screen.getByRole("status").textContent;
  });
  expect(heard).toEqual(["Tolv has answered.", "", "", "", "", "That didn’t work."]);
});
