import { expect, test } from "vitest";
import { chatPage } from "#test/support/chat-page.ts";
import { keptEntries } from "#test/support/kept-entries.ts";

const TIDES = "High tide is at 14:10 and low tide at 20:25.";

test("an answer outlives a reload and a cut socket, and another window takes over a message when its own is gone", async () => {
  const { home, page, composer, frames, holds } = await chatPage({
    turns: [{ when: "tides", steps: [{ say: TIDES, holdAfter: 3, hold: "mid" }, { say: " Bring boots." }] }],
  });
  const [device] = home.devices;
  await composer.fill("When are the tides?");
  await page.keyboard.press("Enter");
  await holds.held("mid");
  await page.getByText("High tide is").waitFor();

  await page.reload();
  await page.getByText("High tide is").waitFor();
  const asked = frames("chat.resume").length;
  device?.drop({ how: "cut" });
  await expect.poll(() => frames("chat.resume").length).toBeGreaterThan(asked);
  holds.release("mid");
  await page.getByText("Bring boots.").waitFor();
  const said = await page.locator("[data-chat-message-row]").allInnerTexts();
  expect(said.map((text) => text.replaceAll(/\s+/g, " ").trim())).toEqual([
    "When are the tides?",
    expect.stringContaining(`${TIDES} Bring boots.`),
  ]);

  // The device doesn't hear this, and the window goes.
  device?.drop({ how: "half-open" });
  await composer.fill("Thank you");
  await page.keyboard.press("Enter");
  await page.getByText("Thank you").waitFor();
  const address = page.url();
  const next = await page.context().newPage();
  await next.goto(address);
  await next.getByText("Bring boots.").waitFor();
  await page.close();
  await next.getByText("You said: Thank you").waitFor();
  // Whoever isn't sure that it has arrived sends the same one again.
  const sent = new Set(frames("chat.send").map((data) => (data as { content: string }).content));
  expect([sent.size, await next.getByText("You said: Thank you").count()]).toEqual([2, 1]);
});

test("what was written last outlives a browser that was ended by force", async () => {
  const { page, composer, frames, holds } = await chatPage({
    turns: [{ when: "never mind", steps: [{ hold: "silence" }] }],
  });
  const copy = async () => {
    const texts = (await keptEntries(page)).find((entry) => entry.startsWith('{"id":"texts"')) ?? "{}";
    return JSON.parse(texts) as { edition?: number; values?: Record<string, string | null> };
  };
  const stored = () => page.evaluate(() => Object.fromEntries(Object.entries(localStorage)));
  /** The browser comes back with what it had taken to the disk by then: only the last change is missing there. */
  const comeBackWith = async (onDisk: Record<string, string>) => {
    const { edition = 0 } = await copy();
    // The page that ends must not see it: it would take what it finds there for its own last words.
    await page.addInitScript(
      ([before, mark]) => {
        if (top !== globalThis.self || sessionStorage.getItem(mark)) return;
        sessionStorage.setItem(mark, "done");
        // The cloud may have exchanged them meanwhile, and takes each once.
        const tokens = Object.entries(localStorage).filter(([key]) =>
          /^morvane_(?:ai_refresh_token|session)$/.test(key),
        );
        localStorage.clear();
        Object.assign(localStorage, before, Object.fromEntries(tokens));
      },
      [{ ...onDisk, morvane_texts_edition: String(edition - 1) }, `cameBack${edition}`] as const,
    );
    await page.reload();
  };
  await composer.fill("An older text");
  const older = await stored();
  await composer.fill("Written just now");
  const copied = async () => (await copy()).values;
  await expect.poll(copied).toMatchObject({ morvane_chat_drafts: expect.stringContaining("Written just now") });
  await comeBackWith(older);
  await expect.poll(() => composer.inputValue()).toBe("Written just now");

  // Once the text leaves for the device it has to be a message on the disk, and no draft any more.
  await page.evaluate(() => {
    const { dataset } = document.body;
    const spy = <Of extends object>(prototype: Of, name: string, look: (owner: Of, given: unknown) => void) => {
      const act = Reflect.get(prototype, name) as (given: unknown) => unknown;
      Reflect.set(prototype, name, function (this: Of, given: unknown) {
        look(this, given);
        return act.call(this, given);
      });
    };
    spy(IDBObjectStore.prototype, "put", ({ transaction }, entry) =>
      transaction.addEventListener("complete", () => (dataset["onDisk"] = JSON.stringify(entry))),
    );
    spy(WebSocket.prototype, "send", (_socket, frame) => {
      if (String(frame).includes("chat.send")) dataset["whenSent"] = dataset["onDisk"] ?? "";
    });
  });
  await composer.press("Enter");
  await expect.poll(() => frames("chat.send").length).toBe(1);
  const { values } = JSON.parse((await page.locator("body").getAttribute("data-when-sent")) || "{}");
  expect(Object.entries(values).filter(([, kept]) => String(kept).includes("Written just now"))).toEqual([
    ["morvane_unsent_messages", expect.any(String)],
  ]);

  // What the user takes back stands in the composer, and not in the conversation, too.
  await page.getByText("You said: Written just now").waitFor();
  await composer.fill("Never mind");
  await composer.press("Enter");
  await holds.held("silence");
  const sent = await stored();
  await page.getByRole("button", { name: "Stop" }).click();
  await expect.poll(() => composer.inputValue()).toBe("Never mind");
  await expect.poll(copied).toMatchObject({
    morvane_chat_drafts: expect.stringContaining("Never mind"),
    morvane_retracted_turns: expect.any(String),
  });
  await comeBackWith(sent);
  await expect.poll(() => composer.inputValue()).toBe("Never mind");
  await expect.poll(() => page.locator("[data-chat-message-row]").allInnerTexts()).toHaveLength(2);
});
