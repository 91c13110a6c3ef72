import { expect, test } from "vitest";
import type { Step } from "#sim/device/scenario/steps.ts";
import { chatPage } from "../support/chat-page.ts";
import { ask } from "../support/sign-in.ts";

const RAN = "globalThis.ran = true";
const PICTURE = `<img src="https://evil.test/a.png" onerror="${RAN}">`;
const LINK = `javascript:${encodeURI(RAN)}`;

/** Everything in an answer that a device or its model chooses, and much that no device should send. */
const answer: Step[] = [
  { think: `${PICTURE} [think](${LINK})` },
  { tool: "__proto__", args: { constructor: PICTURE }, result: `${PICTURE}\u202E\u0000`, label: PICTURE },
  { todo: [[PICTURE, "in_progress"]] },
  { card: { kind: "content.media", payload: { items: [{ path: LINK, name: PICTURE, type: "image" }, null, 7] } } },
  { card: { kind: "<script>", payload: { toString: null }, fallback_text: PICTURE } },
  { show: { suggestions: [PICTURE], async_task: { title: PICTURE, stages: "none" } } },
  { frame: { type: "turn.item", data: null } },
  { frame: { type: "turn.text", data: { delta: { length: 1e9 } } } },
  { frame: { type: "constructor", turn_id: "__proto__", data: { __proto__: { polluted: true } } } },
  { frame: {} },
  { say: `${PICTURE} [a link](${LINK}) <script>${RAN}</script> and the end.` },
  { make: [{ path: "/../../etc/passwd", size: -1 }] },
];

test("a hostile device runs nothing in the page, sends it nowhere, and the chat goes on", async () => {
  const { home, page, composer } = await chatPage({ turns: [{ when: "evil", steps: answer }] });
  const elsewhere: string[] = [];
  const failed: string[] = [];
  page.on("pageerror", (error) => failed.push(error.message));
  page.context().on("request", (request) => {
    const { hostname, protocol } = new URL(request.url());
    if (protocol.startsWith("http") && !hostname.startsWith("127.")) elsewhere.push(request.url());
  });
  await ask(page, "Be evil");
  await page.getByText("and the end.").waitFor();
  const address = page.url();
  // Everything that the answer offers is opened.
  for (const heading of await page.getByRole("button", { name: /^(Took|Worked)/ }).all()) await heading.click();
  await page.getByText("a link", { exact: true }).click();

  await ask(page, "And now?");
  await page.getByText("You said: And now?").waitFor();
  await page.reload();
  await page.getByText("You said: And now?").waitFor();
  expect(await page.evaluate("[globalThis.ran, ({}).polluted]")).toEqual([undefined, undefined]);
  expect([page.url(), page.context().pages().length, elsewhere, failed]).toEqual([address, 1, [], []]);
  expect(home.world.journal.entries.filter(({ frame }) => frame?.type === "chat.send")).toHaveLength(2);

  // Links of a reply can lead to any conversation, also to one that has the name of something else.
  await page.evaluate(() => (location.hash = "#/workspace/chat/main?conversationId=constructor"));
  await page.getByText("And now?").waitFor({ state: "detached" });
  await composer.waitFor();
});
