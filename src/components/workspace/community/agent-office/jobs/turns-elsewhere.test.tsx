import { renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useTurnStateStore } from "#src/stores/chat/turn-state.ts";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import { useOfficeAgentWorkProjection } from "./projection.ts";

const SESSION = "morvane:u1:main:weekend";

test("what an agent is at, and what it asks, is known of a chat that nobody has open", async () => {
  const { device } = await connectedPage();
  const plan: [string, "completed" | "in_progress"][] = [
    ["Read the offers", "completed"],
    ["Compare the guarantees", "in_progress"],
  ];
  device.startTurn(SESSION, [{ todo: plan }, { ask: "Thursday or Friday?", on: { else: [] } }]);
  const agents = [
    {
      id: "main",
      name: "Tolv",
      accent: "#14586c",
      characterProfileId: "a",
      state: "clarify",
    } as unknown as OfficeAgent,
  ];
  useChatStore.setState({ conversationsByAgent: { main: [{ id: SESSION, updatedAt: 1 } as Conversation] } });
  useTurnStateStore.setState({
    turnIdToSession: new Map([["turn", SESSION]]),
    agentBySession: new Map([[SESSION, "main"]]),
    turnPhaseBySession: new Map([[SESSION, { phase: "clarify" }]]),
  });
  const { result } = renderHook(() => useOfficeAgentWorkProjection(agents));
  await expect
    .poll(() => result.current.byAgent.get("main"))
    .toMatchObject({
      currentStep: "Compare the guarantees",
      progress: { completed: 1, total: 2 },
      question: "Thursday or Friday?",
    });
});
