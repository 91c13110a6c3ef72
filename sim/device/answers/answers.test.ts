import { cp, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { seededDevices } from "../../seeds.ts";
import { DeviceFiles } from "../files/device-files.ts";
import { layFiles } from "../files/folder.ts";
import { TestClient } from "../test-client.ts";

let client: TestClient;
let files: string;
beforeAll(async () => {
  const [seed] = seededDevices;
  files = await mkdtemp(join(tmpdir(), "answers-"));
  await cp(seed?.firstFiles ?? "", files, { recursive: true });
  await layFiles(new DeviceFiles(files), seed?.madeFiles);
  client = await TestClient.start({ ...seed, files, pictures: 5000, pace: 0 });
});
afterAll(async () => {
  await client.close();
  await rm(files, { recursive: true, force: true });
});

let asked = 0;
async function ask(content: string, attachments: { path: string }[] = []): Promise<string> {
  const { data } = await client.ask("POST", "/api/v1/chat/agents/main/sessions", {});
  const chat = client.open("chat", { session_id: (data as { id: string }).id });
  await chat.send("chat.send", { turn_id: `turn-${++asked}`, content, attachments, client_msg_id: `m-${asked}` });
  return String((await chat.until("turn.end")).data["final_text"]);
}

test.each([
  ["What did we decide about the school roof?", /Accept Brandt’s offer/],
  ["Who is sending the signed offer?", /Helen/],
  ["What did Mr Brandt say about the guarantee?", /ten years of guarantee/],
  ["Where is our car insurance and what is its number?", /Car\.md.*Number 20 418 77/s],
  ["When was the boiler last serviced?", /14 October 2026/],
  ["How many photos of Mia are there?", /There are \d+ photos for Mia/],
  ["Are there any duplicates in my photos?", /I can’t tell/],
  ["When does the frost report come next?", /Frost in the greenhouse/],
  ["Every Monday news about heat pumps", /"name":"News about heat pumps".*"schedule":"0 8 \* \* 1"/],
  ["Remind me on Friday at half past seven pm to call Ada", /"prompt":"Reminder: Call Ada"/],
  ["Is somebody at the front door?", /I may not look through it yet/],
  ["What’s the password of the garden camera?", /garden-2026/],
  ["When do the bins go out?", /Monday evening/],
  ["Delete my last meeting", /nothing has changed/],
  ["Hey, how are you?", /^Hello/],
  ["ok", /anything else/],
  ["/receipts-to-table for December", /109.55/],
  ["Yes, please!", /nothing has changed/],
  ["No thanks", /^All right/],
  ["test", /has arrived/],
  ["What’s your name?", /has no language model/],
  ["How much did we spend on heating?", /costs/i],
  ["Open the boiler manual", /^(?!.*changed)/],
  ["Plan my week", /This comes next/],
  ["Turn on dark mode", /nothing has changed.*Settings, General/],
  ["Show my albums", /“Photos”/],
  ["Find the photo of the dog", /photos for “dog”/],
  ["Was kannst du?", /only understands English and Chinese/],
  ["Was the door open when you looked?", /^(?!.*only understands)/],
  ["What is the capital of France?", /isn’t connected to the internet/],
  ["My back hurts", /without a language model/],
  ["What time is it in Atlantis?", /^(?!It is)/],
  ["What time is the dentist?", /^(?!It is)/],
  ["What did you do last night?", /Frost in the greenhouse/],
  ["How many people live in our house?", /Robin, Jonas and Mia/],
  ["When do we have to pay the rent?", /^(?!.*(?:internet|changed))/s],
  ["Summarize the meeting about the kitchen", /worktop/],
  ["What did Helen promise to do?", /signed offer/],
  ["Who is in the photos from the lake?", /I see .*Mia/],
  ["How warm is it in the greenhouse?", /°C/],
  ["What’s the biggest file?", /The largest one is/],
  ["How many minutes are in a day?", /1,440/],
  ["How much power do we use?", /212 kWh/],
  ["When do I have to take out the trash?", /Monday evening/],
  ["Where did we go on holiday last year?", /Going by your photos/],
  ["Is the front door locked?", /can’t check that/],
  ["What’s the temperature in the living room?", /found nothing/],
  ["Who called today?", /found nothing/],
  ["What happened yesterday?", /The last meeting/],
  ["What did we talk about in the parents’ evening?", /forest school/],
  ["Which letters do I have to answer?", /by Wednesday/],
  ["How old is the heat pump?", /from 2023/],
  ["When was the roof repaired?", /20\d\d\.md.*Repairs\/Roof/],
  ["Add milk to the shopping list", /nothing has changed/],
  ["What’s in the Insurance folder?", /There are \d+ files in it/],
  ["Which of my files are duplicates?", /more than one copy.*Answer\.txt/s],
  ["How do I turn on dark mode?", /Settings, General/],
  ["Cancel the reminder", /nothing has changed.*Schedules/],
  ["Wann wird der Müll abgeholt?", /only understands English and Chinese/],
  ["红烧肉怎么做？", /小火/],
  ["找几张去年夏天在海边的照片", /有 .*张照片|没有找到/],
  ["明天下午三点提醒我去接孩子", /"prompt":"提醒：去接孩子"/],
  ["法国的首都是哪里？", /不能上网/],
])("“%s” is answered from what the home has, or not at all", async (question, answer) => {
  expect(await ask(question)).toMatch(answer);
});

test("what an answer can’t be is said with three things that can be asked, and each of them is answered", async () => {
  const { data } = await client.ask("POST", "/api/v1/chat/agents/main/sessions", {});
  const chat = client.open("chat", { session_id: (data as { id: string }).id });
  await chat.send("chat.send", { turn_id: "turn-none", content: "My back hurts", client_msg_id: "m-none" });
  const { suggestions } = (await chat.until("reply.cards")).data as { suggestions: string[] };
  expect(suggestions).toHaveLength(3);
  for (const suggestion of suggestions) expect(await ask(suggestion)).not.toMatch(/language model|found no/);
});

test("who gives a file along is answered from that one, unless they ask about something else", async () => {
  const attached = [{ path: "/data/user/Household/Insurance/Car.md" }];
  expect(await ask("What else is worth knowing?", attached)).toMatch(/Car\.md.*says/s);
  expect(await ask("When do the bins go out?", attached)).toMatch(/Monday evening/);
});
