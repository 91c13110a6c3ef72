import { act, cleanup, render, within } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, onTestFinished, test, vi } from "vitest";
import { isRecord } from "#shared/readers.ts";
import type { Scenario, Step } from "#sim/device/scenario/steps.ts";
import { FilePreviewProvider } from "#src/components/preview/file-preview-context.ts";
import { buildContextLibraryContext } from "#src/utils/chat/context.ts";
import { chatFlows } from "#src/stores/chat/flows.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { showNoticesWith } from "#src/utils/notices.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { until } from "#test/support/until.ts";
import { buildMessageActionText } from "./message-actions.tsx";
import { MessageBubble } from "./message-bubble.tsx";
import { MessageContext } from "./surroundings.ts";
import { useConversationRows } from "./turn-status/use-conversation-rows.ts";

const CONV = "morvane:u1:main:a";
const surroundings = { agentId: "main", conversationId: CONV };
const chat = () => useChatStore.getState();

function Conversation() {
  const messages = useChatStore(({ messagesByConv }) => messagesByConv[CONV]) ?? [];
  const { rows, replies } = useConversationRows("main", CONV, messages);
  return (
    <MessageContext value={surroundings}>
      {rows.map((row) => (
        <MessageBubble key={row.id} message={row} replies={replies.get(row.id)} />
      ))}
    </MessageContext>
  );
}

async function open(
  turns: Scenario["turns"],
  before?: (home: Awaited<ReturnType<typeof chatForTest>>) => unknown,
  device: Scenario["device"] = {},
) {
  const home = await chatForTest({ sessions: [{ agent: "main", id: CONV }], turns, device });
  await before?.(home);
  useWorkspaceStore.setState({ currentAgentId: "main" });
  onTestFinished(() => useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true));
  await chat().loadChatSessionHistory("main", CONV);
  chat().setActiveConversation(CONV);
  onTestFinished(chatFlows.startChatConnection());
  await until(() => chatFlows.getChatClient().isConnected());
  onTestFinished(cleanup);
  const sent = (type: string) =>
    home.world.journal.entries.flatMap(({ frame }) =>
      frame?.type === type && isRecord(frame.data) ? [frame.data["text"]] : [],
    );
  return { ...home, sent, view: render(<Conversation />) };
}

test("who opens the steps of a long turn finds all of them", async () => {
  const steps = Array.from({ length: 230 }, () => ({ tool: "read_file" }));
  const { view } = await open([], async ({ client, device }) => {
    device.startTurn(CONV, [...steps, { say: "Done." }]);
    const last = async () => (await client.getChatSessionHistory("main", CONV)).messages.at(-1)?.["content"];
    await until(async () => (await last()) === "Done.");
  });
  await userEvent.click(await view.findByRole("button", { name: /Took|Worked/ }));
  await until(() => view.queryAllByText("Read a file").length === 230);
});

test("an approval is given once, however often its button is pressed, and stands in its turn", async () => {
  const { view, sent } = await open([
    { steps: [{ approve: "Delete 3 files?", on: { approve: [{ say: "Deleted." }], else: [{ say: "Kept." }] } }] },
    { steps: [{ approve: "Delete the rest?", on: { approve: [{ say: "All gone." }] } }] },
  ]);
  void chat().sendMessage("Tidy up", "main");
  const approve = await view.findByRole("button", { name: "Approve" });
  approve.click();
  approve.click();
  await userEvent.dblClick(approve);
  await view.findByText("Deleted.");
  expect(sent("chat.answer")).toEqual(["Approve"]);
  expect(view.container.textContent).toMatch(/Tidy up.*Delete 3 files\?.*Approve.*Deleted\./s);
  expect(view.queryByTestId("approval-prompt")).toBeNull();

  // Another turn's question has the same number.
  void chat().sendMessage("And the rest", "main");
  await userEvent.click(await view.findByRole("button", { name: "Approve" }));
  await view.findByText("All gone.");
  expect(sent("chat.answer")).toEqual(["Approve", "Approve"]);
});

test("a question of an older device is whole while it waits for its answer", async () => {
  const ask = { ask: "Which way: fast | slow", on: { fast: [{ say: "Fast it is." }] } };
  const { view } = await open([{ steps: [ask] }], undefined, { plainText: true });
  void chat().sendMessage("Tidy up", "main");
  const drawn = () => view.container.querySelector(".markdown-group")?.textContent;
  await expect.poll(drawn).toBe("Which way: fast | slow");
});

test("the steps of an older device fold away behind its answer, too", async () => {
  const steps = [{ tool: "read_file" }, { tool: "web_search" }, { say: "It is warm." }];
  const { view } = await open([{ steps }], undefined, { plainText: true });
  void chat().sendMessage("How warm is it?", "main");
  await view.findByText("It is warm.");
  const heading = await view.findByRole("button", { name: /Worked|Took/ });
  const drawn = () => view.container.querySelectorAll("[data-timeline-item=tool]").length;
  await expect.poll(drawn).toBe(0);
  await userEvent.click(heading);
  await expect.poll(drawn).toBe(2);
});

test("an answer that can't leave says so, and can be given again", async () => {
  const { view, sent, device } = await open([
    { steps: [{ approve: "Go on?", on: { approve: [{ say: "Gone on." }] } }] },
  ]);
  const told: string[] = [];
  const tell = (text: string) => void told.push(text);
  onTestFinished(showNoticesWith({ info: tell, warning: tell, error: tell }));
  void chat().sendMessage("Tidy up", "main");
  const approve = await view.findByRole("button", { name: "Approve" });
  vi.useFakeTimers({ shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  device.services = "starting";
  device.drop({ how: "cut" });
  await until(() => !chatFlows.getChatClient().isConnected());
  approve.click();
  await vi.advanceTimersByTimeAsync(30_000);
  await until(() => told.length);
  vi.useRealTimers();
  device.services = "up";
  expect([told, sent("chat.answer")]).toEqual([["That couldn’t be sent. Your text is still here."], []]);
  await until(() => chatFlows.getChatClient().isConnected());
  await userEvent.click(await view.findByRole("button", { name: "Approve" }));
  await view.findByText("Gone on.");
});

test("a card whose answer didn't get out is open again", async () => {
  const card = { delete_confirm: { paths: ["/data/user/Photos/Lake.jpg"] } };
  const { view, device } = await open([{ steps: [{ show: card }, { say: "Shall I?" }] }]);
  void chat().sendMessage("Tidy up", "main");
  await until(() => chat().messagesByConv[CONV]?.at(-1)?.agentStatus === "done");
  vi.useFakeTimers({ shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  device.services = "starting";
  device.drop({ how: "cut" });
  await until(() => !chatFlows.getChatClient().isConnected());
  (await view.findByRole("button", { name: "Delete file" })).click();
  await view.findByText("You agreed to the deletion.");
  await vi.advanceTimersByTimeAsync(30_000);
  await view.findByText("Not sent.");
  await view.findByRole("button", { name: "Delete file" });
});

test("what was answered in another window can't be answered here, and the answer stands here, too", async () => {
  const dinner = [
    { show: { option_chips: ["Soup", "Rice"] } },
    { ask: "Which one?", on: { soup: [{ hold: "cooking" }, { say: "Soup it is." }] } },
  ];
  let other: ReturnType<Awaited<ReturnType<typeof chatForTest>>["open"]> | undefined;
  const { view, world } = await open([{ steps: dinner }], async (home) => {
    other = home.open("chat", { agent_id: "main", session_id: CONV });
    await other.send("chat.send", { turn_id: "t1", content: "Dinner?", client_msg_id: "m1" });
  });
  await view.findByRole("button", { name: "Soup" });
  const [question] = chat().messagesByConv[CONV]?.flatMap((one) => one.awaitingQuestionItemId ?? []) ?? [];
  const answer = { turn_id: "t1", question_item_id: question, text: "Soup", client_msg_id: "m2" };
  await other?.send("chat.answer", answer);
  await until(() => view.queryByRole("button", { name: "Soup", pressed: true }));
  // A third window was a moment slower.
  await other?.send("chat.answer", { ...answer, text: "Noodles", client_msg_id: "m3" });
  world.holds.release("cooking");
  await view.findByText("Soup it is.");
  await view.findByText("Noodles");
  expect(view.container.textContent).toMatch(/Which one\?.*Soup.*Rice.*Soup.*Soup it is\./s);
});

test("of two windows that answer at once, the slower one shows what counted", async () => {
  const card = { delete_confirm: { paths: ["/data/user/Photos/Lake.jpg"] } };
  const { view, open: socketFor } = await open([
    { steps: [{ approve: "Delete it?", card, on: { approve: [{ say: "Gone." }], else: [{ say: "Kept." }] } }] },
  ]);
  void chat().sendMessage("Tidy up", "main");
  const keep = await view.findByRole("button", { name: "Keep it" });
  // The card can come before the question that it belongs to.
  await until(() => !keep.hasAttribute("disabled"));
  const { turnId, awaitingQuestionItemId } = chat().messagesByConv[CONV]?.at(-1) ?? {};
  const answer = { turn_id: turnId, question_item_id: awaitingQuestionItemId, text: "Approve", client_msg_id: "m2" };
  const other = socketFor("chat", { agent_id: "main", session_id: CONV });
  await other.until("capabilities");
  const sent = other.send("chat.answer", answer);
  keep.click();
  await sent;
  await view.findByText("Gone.");
  await view.findByText("You agreed to the deletion.");
});

test("a card that asks takes the place of the buttons, and stands between question and answer afterwards", async () => {
  const card = { delete_confirm: { paths: ["/data/user/Photos/Lake.jpg"] } };
  const { view, sent } = await open([
    { steps: [{ approve: "It is blurred.", card, on: { Approve: [{ say: "Gone." }] } }] },
  ]);
  void chat().sendMessage("Tidy up", "main");
  const confirm = await view.findByRole("button", { name: "Delete file" });
  await until(() => !confirm.hasAttribute("disabled"));
  expect(view.queryByTestId("approval-prompt")).toBeNull();
  await userEvent.dblClick(confirm);
  await view.findByText("Gone.");
  expect(sent("chat.answer")).toEqual(["Approve"]);
  expect(view.container.textContent).toMatch(/blurred.*Photos\/Lake\.jpg.*You agreed to the deletion.*Approve.*Gone/s);
});

test("what can't be shown whole can only be refused", async () => {
  const card = { delete_confirm: { paths: ["/data/user/Photos/Lake.jpg", `/${"./".repeat(40_000)}`] } };
  const { view, sent } = await open([
    { steps: [{ approve: "It is blurred.", card, on: { approve: [{ say: "Gone." }], else: [{ say: "Kept." }] } }] },
  ]);
  void chat().sendMessage("Tidy up", "main");
  const approve = await view.findByRole("button", { name: "Approve" });
  expect([approve.hasAttribute("disabled"), view.queryByText(/Lake\.jpg/)]).toEqual([true, null]);
  await userEvent.click(view.getByRole("button", { name: "Don’t" }));
  await view.findByText("Kept.");
  expect(sent("chat.answer")).toEqual(["Don’t"]);
});

test.each([
  { steps: [{ say: "Hm" }, { fail: { code: "upstream_error", message: "No model", recoverable: true } }] },
  { steps: [{ fail: { code: "never_heard_of", message: "KeyError: 'a'" } }] },
])("a failed answer is asked for once more, however often that is pressed: %j", async (failing) => {
  const { view, sent } = await open([failing, { steps: [{ say: "Fine." }] }]);
  void chat().sendMessage("How is the boiler?", "main");
  await userEvent.dblClick(await view.findByRole("button", { name: "Try again" }));
  await view.findByText("Fine.");
  expect(sent("chat.send")).toHaveLength(2);
});

test.each<Step>([
  { say: "" },
  { say: "<think>What boiler?</think>" },
  { say: "<think>What boiler?</think>\n", omit: true },
  { card: { kind: "content.newer", payload: {} } },
])("an answer without a word isn't a blank space: %j", async (step) => {
  const { view, sent } = await open([{ steps: [step] }, { steps: [{ say: "Fine." }] }]);
  void chat().sendMessage("How is the boiler?", "main");
  await view.findByText("The answer came back empty. Try again.");
  await userEvent.click(view.getByRole("button", { name: "Try again" }));
  await view.findByText("Fine.");
  expect(sent("chat.send")).toHaveLength(2);
});

test("an answer that broke off at its greatest length says so, and goes on when it is asked to", async () => {
  const { view } = await open([
    { steps: [{ say: "Once upon a" }, { end: "length" }] },
    { when: "continue", steps: [{ say: "time." }] },
  ]);
  void chat().sendMessage("A story", "main");
  await view.findByText("The answer got too long and stops here.");
  await chat().loadIncrementalHistory(CONV);
  await userEvent.click(view.getByRole("button", { name: "Continue" }));
  await view.findByText("time.");
  expect(view.queryByRole("button", { name: "Continue" })).toBeNull();
});

test("a reply that is nothing but a proposal without a card says so", async () => {
  const { view } = await open([{ steps: [{ say: "```morvane-connector-setup\n{}\n```" }] }]);
  void chat().sendMessage("Connect the boiler", "main");
  await view.findByText("The agent proposed something that can’t be shown here.");
});

test("an answer can be asked for again as soon as the page with its question is there", async () => {
  const { view } = await open([{ steps: [{ say: "Fine." }] }]);
  void chat().sendMessage("How is the boiler?", "main");
  await view.findByRole("button", { name: "Answer again" });
  const [question, reply] = chat().messagesByConv[CONV] ?? [];
  const show = (...messages: (typeof question)[]) =>
    act(() => useChatStore.setState({ messagesByConv: { [CONV]: messages.filter((one) => one !== undefined) } }));
  show(reply && { ...reply });
  expect(view.queryByRole("button", { name: "Answer again" })).toBeNull();
  show(question, ...(chat().messagesByConv[CONV] ?? []));
  await view.findByRole("button", { name: "Answer again" });
});

test("a failed answer is asked for again behind the one that runs by then, and once", async () => {
  const { view, world } = await open([
    { when: "boiler", steps: [{ hold: "first" }, { fail: { code: "internal", message: "no" } }] },
    { when: "rain", steps: [{ hold: "second" }, { say: "Tomorrow." }] },
    { when: "boiler", steps: [{ say: "Fine." }] },
  ]);
  void chat().sendMessage("How is the boiler?", "main");
  await world.holds.held("first");
  await chat().sendMessage("When does the rain come?", "main");
  world.holds.release("first");
  await world.holds.held("second");
  await userEvent.dblClick(await view.findByRole("button", { name: "Try again" }));
  world.holds.release("second");
  await view.findByText("Fine.");
  await until(() => !chat().turnIdBySession.has(CONV));
  const asked = chat().messagesByConv[CONV]?.filter(({ role }) => role === "user");
  expect(asked?.map(({ content }) => content)).toEqual([
    "How is the boiler?",
    "When does the rain come?",
    "How is the boiler?",
  ]);
});

test("what changed the course of a turn stands in that turn, also when only the device knows it", async () => {
  const steps = [{ tool: "look", result: "1" }, { hold: "mid" }, { tool: "note", result: "2" }, { say: "The plan." }];
  const { view, world } = await open([{ steps }]);
  void chat().sendMessage("Plan", "main");
  await world.holds.held("mid");
  await chat().sendMessage("Mind the rain", "main");
  const remark = () => chat().messagesByConv[CONV]?.find(({ content }) => content === "Mind the rain");
  await until(() => remark()?.userStatus === "queued");
  chat().steerQueuedMessage(CONV, remark()?.id ?? "");
  await until(() => remark()?.steerAckedAt);
  world.holds.release("mid");
  await until(() => !chat().turnIdBySession.has(CONV));
  await userEvent.click(await view.findByRole("button", { name: /^(Took|Worked)/ }));
  expect(view.container.textContent).toMatch(/Plan.*look.*Mind the rain.*note.*The plan\./s);

  useChatStore.setState({ messagesByConv: {} });
  await chat().loadChatSessionHistory("main", CONV, { forceTail: true });
  await view.findByText("Mind the rain");
  expect(view.container.textContent).toMatch(/Plan.*Mind the rain.*The plan\./s);
});

test("a turn that was cut off before it said anything says so", async () => {
  const { view } = await open([]);
  const cut = { id: "a1", role: "agent" as const, content: "", createdAt: "", turnId: "cut", turnStartedAt: 1 };
  act(() => useChatStore.setState({ messagesByConv: { [CONV]: [{ ...cut, agentStatus: "done", aborted: true }] } }));
  expect(view.container.textContent).toBe("Stopped");
});

test("what an agent suggests can be said by a click, whether it comes as words or as records", async () => {
  const suggestions = ["Soup", { id: "1", label: "Rice" }];
  const { view, sent } = await open([{ steps: [{ show: { suggestions } }, { say: "Hungry?" }] }]);
  void chat().sendMessage("Dinner", "main");
  await view.findByRole("button", { name: "Soup" });
  await userEvent.click(view.getByRole("button", { name: "Rice" }));
  await until(() => sent("chat.send").length === 2);
  await view.findByRole("button", { name: "Rice", pressed: true });
});

test("what is only a card has no words to copy", async () => {
  const reminder = '```cron-summary\n{"name":"Dentist","source":"calendar"}\n```';
  const { view } = await open([{ steps: [{ say: reminder }] }]);
  void chat().sendMessage("Remind me", "main");
  await view.findByRole("heading", { name: "Dentist" });
  await view.findByRole("button", { name: "Answer again" });
  const answer = view.getByRole("article", { name: (name) => name !== "You" });
  expect(within(answer).queryByRole("button", { name: "Copy" })).toBeNull();
});

test("a report brings the files that only the data of its task name, each once", async () => {
  const attachments = ["Rent.pdf", "Rent.pdf", "Heating.pdf"].map((name) => ({
    type: "file",
    name,
    path: `/Reports/${name}`,
  }));
  const data = JSON.stringify({ job_id: "j", name: "Bills", schedule: "0 9 * * 1", attachments });
  const { view } = await open([{ steps: [{ say: `\`\`\`cron-summary\n${data}\n\`\`\`\n\nYour report is ready.` }] }]);
  void chat().sendMessage("Bills?", "main");
  await view.findByText("Your report is ready.");
  expect((await view.findAllByText(/^(Rent|Heating)/)).map(({ textContent }) => textContent)).toEqual([
    "Rent.pdf",
    "Heating.pdf",
  ]);
});

test("the user's own words are copied as they are", () => {
  const words = "  <think> is no answer\n";
  expect([buildMessageActionText(words, false), buildMessageActionText(words, true)]).toEqual([words, ""]);
});

const brokeOff = "The answer was cut off. Try again to get all of it.";
const picture = { path: "/data/agents/main/output/Chart.png", name: "Chart.png", size: 9, mtime: 1, type: "image" };
test.each<[string, Partial<Message>, string, Record<string, unknown>]>([
  [
    "a stored answer that broke off",
    { agentStatus: "error", content: brokeOff },
    brokeOff,
    { code: "stream_read", cta: "retry", reason: "", recoverable: true, will_retry: false },
  ],
  [
    "an answer that broke off after its first words",
    {
      agentStatus: "error",
      content: brokeOff,
      activities: [{ kind: "text", id: "i", text: "High tide is", status: "aborted" }],
    },
    brokeOff,
    {},
  ],
  [
    "an answer whose picture stands below it",
    { agentStatus: "done", content: "Here it is:\n`Chart.png`" },
    "Chart.png",
    { source: "produced", items: [picture] },
  ],
])("%s says so once", (_, answer, words, payload) => {
  const kind = "cta" in payload ? "interactive.notice" : "content.media";
  const chatAttachments = [{ id: "n", kind, v: 1, state: "active", payload }];
  const message: Message = { id: "a", role: "agent", content: "", createdAt: "", chatAttachments, ...answer };
  const { container } = render(
    <MessageContext value={surroundings}>
      <MessageBubble message={message} />
    </MessageContext>,
  );
  expect(container.textContent.split(words)).toHaveLength(2);
});

test.each([
  [4_000_000_000, 1],
  [1, 0],
])("a proposal can be taken up until its time has passed: %i", (expires_at, cards) => {
  const proposal = {
    version: 1,
    type: "creation_recommendation",
    creation_type: "task",
    title: "Report",
    reason: "Why",
  };
  const payload = btoa(JSON.stringify({ ...proposal, dedup_key: "d", proposal_id: "p", expires_at, confidence: 1 }));
  const content = `Hello.\n<!-- morvane-creation:${payload} -->Shall I?<!-- /morvane-creation-suggest -->`;
  const view = render(
    <MessageContext value={surroundings}>
      <MessageBubble message={{ id: "a", role: "agent", agentStatus: "done", createdAt: "", content }} />
    </MessageContext>,
  );
  expect(view.queryAllByTestId("creation-recommendation")).toHaveLength(cards);
});

test("of what went along with a message, only files can be looked at", () => {
  const [folder, file] = ["/data/user/Bills", "/data/user/Gas.txt"] as const;
  const message: Message = {
    id: "u",
    role: "user",
    content: "Compare these.",
    createdAt: "",
    attachments: [
      { type: "file", name: "Bills", url: "", path: folder },
      { type: "file", name: "Gas.txt", url: "", path: file },
    ],
    context: [
      buildContextLibraryContext({
        items: [
          { path: folder, type: "folder" },
          { path: file, type: "file" },
        ],
      }),
    ],
  };
  const view = render(
    <FilePreviewProvider value={{ openFilePreview: vi.fn() }}>
      <MessageContext value={surroundings}>
        <MessageBubble message={message} />
      </MessageContext>
    </FilePreviewProvider>,
  );
  const opens = (name: string) => view.getByText(name).closest("button") !== null;
  expect([opens("Bills"), opens("Gas.txt")]).toEqual([false, true]);
});

test("each task that a reply proposes has its own card, and what can't be read isn't passed over", async () => {
  const task = (name: string) => ({ mode: "create", name, deliver: { mode: "origin" }, schedule: "0 9 * * 1" });
  const blocks = [task("Water"), task("Bins"), { mode: "burn" }].map(
    (one) => `\`\`\`morvane-cron-action\n${JSON.stringify(one)}\n\`\`\``,
  );
  const { view } = await open([{ steps: [{ say: ["Shall I?", ...blocks].join("\n\n") }] }]);
  void chat().sendMessage("Remind me", "main");
  await view.findByText(/can’t be shown/);
  const refusals = () => view.queryAllByRole("button", { name: "No" });
  expect(refusals()).toHaveLength(2);
  await userEvent.click(refusals()[1]!);
  await until(() => refusals().length === 1);
  await view.findByText("Declined.");
});

test("tasks and things at home that a reply speaks of have a card each, and none stands twice", async () => {
  const block = (label: string, value: object) => `\`\`\`${label}\n${JSON.stringify(value)}\n\`\`\``;
  const task = (name: string) => block("cron-summary", { job_id: name, name, schedule: "0 9 * * 1", repeat: {} });
  const things = (...requested_types: string[]) =>
    block("morvane-hardware-enrollment", {
      schema_version: "1",
      kind: "hardware",
      discovery_requested: true,
      requested_types,
    });
  const said = ["Here.", task("Water"), task("Bins"), things("printer3d"), things("pc_node"), things("dishwasher")];
  const { view } = await open([{ steps: [{ say: said.join("\n\n") }] }]);
  void chat().sendMessage("What is there?", "main");
  await view.findByText(/can’t be shown/);
  await view.findAllByTestId("hardware-set-up");
  expect([
    view.queryAllByRole("button", { name: /Water|Bins/ }).length,
    view.queryAllByTestId("hardware-set-up").length,
    view.queryAllByText(/can’t be shown/).length,
  ]).toEqual([2, 2, 1]);
});

const EMPTY = "The answer came back empty. Try again.";
const UNSEEN = "The agent proposed something that can’t be shown here.";
test.each<[string, object]>([
  ["permission_request", { paths: ["/data/user/Album"] }],
  ["delete_confirm", { paths: ["/data/user/Album"] }],
  ["workspace_change", { title: "Album" }],
  ["async_task", { title: "Album", status: "running" }],
  ["canvas_preview", { title: "Album", htmlContent: "<p>Album</p>" }],
  ["sub_tasks", [{ id: "1", label: "Album", status: "running" }]],
  ["file_references", [{ path: "/data/user/Album" }]],
  ["suggestions", ["Album"]],
  ["option_chips", ["Album"]],
])("a reply that is nothing but a card is never blank, whatever can be read of it: %s", async (name, whole) => {
  const isExtra = name === "suggestions" || name === "option_chips";
  const newer = { form: "of tomorrow" };
  const replies: [card: object, said: string | undefined][] = [
    [whole, undefined],
    [Array.isArray(whole) ? [newer] : newer, name === "workspace_change" ? undefined : isExtra ? EMPTY : UNSEEN],
  ];
  for (const [card, said] of replies) {
    const { view } = await open([{ steps: [{ show: { [name]: card } }] }]);
    void chat().sendMessage("Go on", "main");
    await until(() => view.queryAllByRole("article").length > 1 && chat().turnIdBySession.size === 0);
    expect([EMPTY, UNSEEN].filter((text) => view.queryByText(text))).toEqual(said ? [said] : []);
    cleanup();
  }
});
