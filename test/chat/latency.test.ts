import { expect, test } from "vitest";
import { chatPage } from "../support/chat-page.ts";

test("an outside harness reads how long a message takes, stage by stage, and nothing of any other", async () => {
  const { page, composer, holds } = await chatPage({
    turns: [{ repeat: true, steps: [{ hold: "tide" }, { say: "High tide is at two." }] }],
  });
  const lines: Record<string, unknown>[] = [];
  page.on("console", (message) => {
    const [, json] = /^CHAT_UX_LATENCY (.*)$/.exec(message.text()) ?? [];
    const line = json ? (JSON.parse(json) as Record<string, unknown>) : undefined;
    // Soon after it has come into view the page asks the device what runs, whatever is on its way by then.
    if (line && line["name"] !== "replayed_active") lines.push(line);
  });
  const names = () => lines.map(({ name }) => name);
  const send = async (text: string, config: object | undefined, isRead = false) => {
    await page.evaluate((given) => Object.assign(globalThis, { __morvaneChatUxProbeConfig: given }), config);
    const answers = page.getByText("High tide is at two.");
    const before = await answers.count();
    await composer.fill(text);
    await composer.press("Enter");
    await holds.held("tide");
    // Whoever thinks for a moment is seen to.
    await page.getByRole("button", { name: "Stop", exact: true }).waitFor();
    if (isRead) await expect.poll(names).toContain("confirmed_thinking_paint");
    holds.release("tide");
    await expect.poll(() => answers.count()).toBeGreaterThan(before);
  };
  const config = {
    enabled: true,
    manifest_version: "1",
    sample_id: "s1",
    conversation: "new",
    clock_domain: "page",
    network_path: "LAN",
    trace_status: "unavailable",
  };
  await send("When is high tide?", undefined);
  await send("And today?", { ...config, trace_id: "t" });
  expect(lines).toEqual([]);
  await send("And tomorrow?", config, true);
  await expect.poll(names).toContain("terminal");
  // On a busy computer the device answers before the browser has drawn anything.
  expect(new Set(names())).toEqual(
    new Set([
      "client_send",
      "first_feedback_paint",
      "normalized_ack",
      "confirmed_thinking_paint",
      "first_answer_paint",
      "terminal",
    ]),
  );
  expect(lines).toHaveLength(6);
  const [first] = lines;
  expect(first).toMatchObject({ schema_version: "chat-ux-latency-event/v1", sample_id: "s1", network_path: "LAN" });
  const times = lines.map((line) => Number(line["at_ms"]));
  expect(times).toEqual(times.toSorted((a, b) => a - b));
});
