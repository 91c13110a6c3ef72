import { act, cleanup, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import "#src/stores/chat/all-flows.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { AnswerNotice } from "./answer-notice.tsx";

const A = "morvane:u1:main:a";

test("only an answer is told as one, not a message that didn't get out", () => {
  onTestFinished(() => {
    cleanup();
    useChatStore.getState().scrub();
  });
  render(<AnswerNotice agentName="Tolv" conversationId={A} />);
  const reply = { id: "r", role: "agent" as const, content: "Yes", createdAt: "", turnId: "t1" };
  act(() => useChatStore.setState({ messagesByConv: { [A]: [reply] } }));
  const heard = ["t1", "pending-m1", "t2"].map((turnId) => {
    act(() => useChatStore.setState({ turnIdBySession: new Map([[A, turnId]]) }));
    act(() => useChatStore.setState({ turnIdBySession: new Map() }));
    return screen.getByRole("status").textContent;
  });
  expect(heard).toEqual(["Tolv has answered.", "", ""]);
});
