import { expect, onTestFinished, test, vi } from "vitest";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { until } from "#test/support/until.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { noteTurn } from "../turn-record.ts";
import { turnPatch } from "../turns.ts";

const SESSION = "morvane:u1:main:s1";
const JOBS = "/api/v1/agent/agents/main/cron/jobs";
const chat = () => useChatStore.getState();
const texts = () => chat().messagesByConv[SESSION]?.map(({ content }) => content);
const run = (turnId: string | null) => useChatStore.setState((state) => turnPatch(state, SESSION, turnId));
const report = (id: string): Message => ({
  id,
  role: "agent",
  content: `Report ${id}`,
  createdAt: "",
  agentStatus: "done",
});

const open = async () => {
  const turns = [{ user: "Hello", steps: [{ say: "Hi." }] }];
  const home = await chatForTest({ sessions: [{ agent: "main", id: SESSION, title: "About", turns }] });
  await chat().fetchSessions("main");
  await chat().loadChatSessionHistory("main", SESSION);
  return home;
};

test("reports wait for the end of the running turn and then stand behind it, in their order", async () => {
  const { device } = await open();
  run("t1");
  for (const id of ["r1", "r2", "r1"]) chatFlows.parkCronMessage(SESSION, report(id));
  chatFlows.flushPendingCronMessages(SESSION);
  expect(texts()).toEqual(["Hello", "Hi."]);
  chatFlows.releaseCurrentTurnAndDrain(SESSION, "t1", " The answer. ");
  const behind = ["Hello", "Hi.", "The answer.", "Report r1", "Report r2"];
  expect([texts(), chat().pendingCronBySession]).toEqual([behind, {}]);
  expect(chat().conversationsByAgent["main"]?.[0]?.lastMessage).toBe("Report r2");

  device.append(SESSION, { role: "user", content: "Thanks" });
  await chat().loadChatSessionHistory("main", SESSION, { forceTail: true });
  expect(texts()).toEqual([...behind, "Thanks"]);
});

test("a report waits also for another client's turn that holds up a message from here", async () => {
  await open();
  noteTurn("mine", { owner: { convId: SESSION, agentId: "main", msgId: "m1" } });
  expect(chatFlows.settleTurnLoser("mine", SESSION, "theirs", "queued")).toBe(true);
  const data = { msg_id: 99, kind: "cron", role: "assistant", content: "Rain." };
  chatFlows.applyChatEvent({ type: "message.appended", data }, { sessionId: SESSION, by: "server" });
  expect([texts(), chat().pendingCronBySession[SESSION]?.length]).toEqual([["Hello", "Hi."], 1]);
  chatFlows.releaseCurrentTurnAndDrain(SESSION, "theirs", "News.");
  expect(texts()).toEqual(["Hello", "Hi.", "News.", "Rain."]);
});

test("without the answer's text they wait until the stored history brings it", async () => {
  const { client, device } = await open();
  run("t1");
  chatFlows.parkCronMessage(SESSION, report("r1"));
  device.startTurn(SESSION, [{ say: "Elsewhere." }]);
  let turnId = "";
  await until(async () => {
    const { messages } = await client.getChatSessionHistory("main", SESSION);
    const last = messages.findLast(({ role, kind }) => role === "assistant" && kind === undefined);
    turnId = last?.turn_id ?? "";
    return last?.["content"] === "Elsewhere.";
  });
  run(null);
  chatFlows.flushCronAfterWinnerTurn(SESSION, turnId);
  expect([chatFlows.isWaitingForCronFlush(SESSION), texts()]).toEqual([true, ["Hello", "Hi."]]);
  await chat().loadIncrementalHistory(SESSION);
  expect([chatFlows.isWaitingForCronFlush(SESSION), texts()?.slice(-2)]).toEqual([false, ["Elsewhere.", "Report r1"]]);
});

test("what found no room comes with the stored history", async () => {
  const { device } = await open();
  device.append(SESSION, { role: "assistant", content: "Report of the night" });
  chatFlows.markPendingCronOverflow(SESSION);
  chatFlows.flushPendingCronMessages(SESSION);
  await until(() => chatFlows.pendingCronOverflow(SESSION) === undefined);
  expect(texts()?.at(-1)).toBe("Report of the night");
});

const card = { name: "Water", schedule: "every day", action: "Water the plants", status: "pending" };
const deliver = { mode: "origin" };
const job = { job: { id: "j1", repeat: { times: 5, completed: 2 } } };

test.each<[string, object, string[], object | undefined]>([
  ["create", { deliver }, [`POST ${JOBS}`], { name: "Water", schedule: "every day", prompt: "Water the plants" }],
  [
    "edit",
    { deliver, jobId: "j1", cronExpr: "0 8 * * *", repeat: { times: 9, completed: 0 } },
    [`GET ${JOBS}/j1`, `PATCH ${JOBS}/j1`],
    { schedule: "0 8 * * *", deliver: "origin", repeat: { times: 9, completed: 2 } },
  ],
  ["delete", { jobId: "j1" }, [`DELETE ${JOBS}/j1`], undefined],
])("the card of a scheduled task: %s", async (mode, more, requests, body) => {
  const { device, answer } = await open();
  const sent = vi.spyOn(globalThis, "fetch");
  onTestFinished(() => sent.mockRestore());
  const cronTask = { ...card, ...more, mode };
  useChatStore.setState({ messagesByConv: { [SESSION]: [{ ...report("m"), cronTask }] } });
  const status = () => chat().messagesByConv[SESSION]?.[0]?.cronTask?.["status"];
  device.fail(requests[0] ?? "", { status: 409, json: { code: 20_001, msg: "broken" } });
  await expect(chat().respondCronAction(SESSION, "m", cronTask, "confirm")).rejects.toThrow("broken");
  expect(status()).toBe("pending");

  for (const request of requests) answer(request, job);
  await chat().respondCronAction(SESSION, "m", cronTask, "confirm");
  expect(status()).toBe("confirmed");
  if (body) expect(JSON.parse(sent.mock.lastCall?.[1]?.body as string)).toMatchObject(body);
});

test("a cancelled card asks the device for nothing; one without a target can't be confirmed", async () => {
  const { asked } = await open();
  const before = asked().length;
  useChatStore.setState({ messagesByConv: { [SESSION]: [{ ...report("m"), cronTask: card }] } });
  await expect(chat().respondCronAction(SESSION, "m", card, "confirm")).rejects.toThrow();
  await chat().respondCronAction(SESSION, "m", card, "cancel");
  expect([chat().messagesByConv[SESSION]?.[0]?.cronTask?.["status"], asked().length]).toEqual(["cancelled", before]);
});
