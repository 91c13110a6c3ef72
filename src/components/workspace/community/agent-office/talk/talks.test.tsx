import { renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useRest } from "#src/components/workspace/use-rest.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { A, openChat, replyIn } from "#test/support/open-chat.ts";
import { until } from "#test/support/until.ts";
import { useOfficeTalk } from "./talks.ts";

test("a typed yes that had to wait answers no question that came meanwhile", async () => {
  const pay = { ask: "Pay € 312?", on: { else: [{ say: "It is paid." }] } };
  await openChat({ turns: [{ when: "trip", steps: [{ ask: "By train?", on: { else: [pay] } }] }] });
  const { sendToAgent } = useChatStore.getState();
  await sendToAgent("main", { text: "trip", conversationId: A });
  const question = () => replyIn()?.awaitingQuestionItemId;
  await until(question);
  const first = question();

  const gate = Promise.withResolvers<() => boolean>();
  vi.spyOn(useRest, "load").mockResolvedValue({ passSendGate: () => gate.promise } as never);
  const { result } = renderHook(() => useOfficeTalk("main"));
  const told: string[] = [];
  const onReturned = (text: string) => void told.push(text);
  const said = result.current.send({ text: "Yes", attachments: [], answers: A, onAccepted: () => {}, onReturned });
  await sendToAgent("main", { text: "By car", conversationId: A });
  await until(() => question() !== undefined && question() !== first);
  gate.resolve(() => true);
  await said;
  expect([told, replyIn()?.content.includes("It is paid.")]).toEqual([["Yes"], false]);
});
