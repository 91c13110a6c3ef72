import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { signedInApplication } from "../support/signed-in-application.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";

const LAKE = "morvane:u1:main:lake";
const CELLAR = "morvane:u1:main:cellar";
const openOffice = async (page: Page) => {
  // Without a graphics card each frame costs what it shows.
  await page.setViewportSize({ width: 800, height: 420 });
  await page.getByRole("button", { name: "More", exact: true }).click();
  await page.getByRole("button", { name: "Office", exact: true }).click();
};
/** Strokes that the page draws from now on. */
const countStrokes = (page: Page) =>
  page.evaluate(() => {
    const counted = globalThis as unknown as { strokes: number };
    counted.strokes = 0;
    const gl = WebGL2RenderingContext.prototype;
    for (const name of ["drawElements", "drawElementsInstanced"] as const) {
      const draw = gl[name] as (...given: unknown[]) => void;
      gl[name] = function (...given: unknown[]) {
        counted.strokes++;
        draw.apply(this, given);
      };
    }
  });
const strokes = (page: Page) => page.evaluate(() => (globalThis as unknown as { strokes: number }).strokes);

test("the office opens from the rail, shows who works, leads to their chat, and rests while one is elsewhere", async () => {
  const talk = { agent: "main", id: LAKE, title: "Lake", turns: [{ user: "Plan it", steps: [{ say: "Here." }] }] };
  const agents = [
    { id: "main", name: "Tolv", isMain: true },
    { id: "keeper", name: "Keeper" },
    { id: "scout", name: "Scout" },
  ];
  const { home, page } = await signedInApplication({
    scenario: { name: "office", agents, sessions: [talk], turns: [] },
  });
  await countStrokes(page);
  await openOffice(page);
  const roster = page.getByRole("region", { name: "Office" });
  await expect.poll(() => roster.getByRole("button").allTextContents()).toEqual(["Tolv", "Keeper", "Scout"]);
  // Who is across the street has no name in the picture.
  const named = page.locator("[data-office-resident-identity]:visible");
  await expect.poll(() => named.count()).toBeGreaterThan(0);

  const state = roster.getByRole("listitem").first().locator("[aria-live]");
  const steps = [{ say: "The boat is booked.", hold: "boat", chunk: 4 }];
  await expect.poll(() => home.devices[0]!.startTurn(LAKE, steps)).toBe(true);
  await expect.poll(() => state.textContent()).toMatch(/Thinking|Answering/);
  // What was said flies to the row on which it can be read.
  await page.emulateMedia({ reducedMotion: "no-preference" });
  await page.evaluate(() => {
    const hasFlown = new Promise<void>((resolve) => {
      const look = () => {
        const flying = document.querySelector("[data-office-completion='main']");
        if (flying?.textContent.includes("The boat is booked.")) resolve();
      };
      new MutationObserver(look).observe(document.body, { childList: true, characterData: true, subtree: true });
    });
    Object.assign(globalThis, { hasFlown });
  });
  await home.world.holds.held("boat");
  home.world.holds.release("boat");
  await expect.poll(() => state.textContent()).toBe("Done");
  await page.evaluate("hasFlown");
  await page.emulateMedia({ reducedMotion: "reduce" });

  await page.getByRole("button", { name: "Files", exact: true }).click();
  const drawnMeanwhile = async () => {
    const before = await strokes(page);
    await page.waitForTimeout(1000);
    return (await strokes(page)) - before;
  };
  await expect.poll(drawnMeanwhile).toBe(0);
  const before = await strokes(page);
  expect(before).toBeGreaterThan(0);
  await page.getByRole("button", { name: "Office", exact: true }).click();
  await expect.poll(() => strokes(page)).toBeGreaterThan(before);

  /** Whoever walks on meanwhile, or stands behind something, makes room for the next one. */
  const pressName = async (button: "left" | "right", answer: Locator) => {
    let times = 0;
    await expect
      .poll(
        async () => {
          const found = await named.nth(times++ % (await named.count())).evaluate((label) => {
            const { left, top, width, height } = label.getBoundingClientRect();
            return { x: left + width / 2, y: top + height / 2 };
          });
          await page.mouse.click(found.x, found.y, { button });
          const hasAnswered = await answer.waitFor({ timeout: 10_000 }).then(
            () => true,
            () => false,
          );
          // Around somebody who is asked, the names of the others are gone.
          if (!hasAnswered) await page.keyboard.press("Escape");
          return hasAnswered;
        },
        { timeout: 200_000 },
      )
      .toBe(true);
  };
  const ring = page.getByRole("menu");
  await pressName("right", ring.getByRole("menuitem", { name: "Sofa" }));
  await page.keyboard.press("Escape");
  await expect.poll(() => ring.count()).toBe(0);
  const openChat = page.getByRole("dialog").getByRole("button", { name: "Open the chat" }).first();
  await pressName("left", openChat);
  // Somebody else may have stood there by the time of the press.
  const { id } = await Promise.any(
    agents.map((agent) =>
      page
        .getByRole("dialog", { name: agent.name, exact: true })
        .waitFor()
        .then(() => agent),
    ),
  );
  await openChat.click();
  await page.waitForURL(new RegExp(`workspace/chat/${id}`));
});

test("a command from the office is answered there, can be stopped, and stands in the chat once", async () => {
  const talk = { agent: "main", id: LAKE, title: "Lake", turns: [{ user: "Plan it", steps: [{ say: "Here." }] }] };
  const answer = "High tide is at two. Bring boots.";
  const turns = [
    { when: "tides", steps: [{ say: answer, holdAfter: 3, hold: "tides" }] },
    { when: "wind", steps: [{ say: "It comes from the west.", holdAfter: 2, hold: "wind" }] },
    { when: "dinner", steps: [{ ask: "Soup or fish?", on: { Soup: [{ say: "Soup it is." }], else: [] } }] },
  ];
  const { home, page } = await signedInApplication({
    scenario: {
      name: "office talk",
      agents: [{ id: "main", name: "Tolv", isMain: true }],
      sessions: [{ agent: "main", id: CELLAR, title: "Cellar" }, talk],
      turns,
    },
  });
  // The windows are the same without a picture, and need no time for it.
  await page.evaluate(() => {
    HTMLCanvasElement.prototype.getContext = () => null;
  });
  await openOffice(page);
  await page.setViewportSize({ width: 1024, height: 700 });
  await page.getByRole("button", { name: /^Tolv: / }).click();
  const dialog = page.getByRole("dialog", { name: "Tolv" });
  const said = dialog.getByRole("region", { name: "What was said" });
  await said.getByText("Here.").waitFor();
  const write = async (text: string) => {
    await dialog.getByRole("textbox").fill(text);
    await page.keyboard.press("Enter");
  };
  await write("When are the tides?");
  await said.getByText("High tide").waitFor();
  // What still waits behind that isn't lost when it is stopped, and the agent goes on.
  await write("And the wind?");
  await said.getByText("And the wind?").waitFor();
  await dialog.getByRole("button", { name: "Stop" }).click();
  await said.getByText("That was still waiting").waitFor();
  await expect.poll(() => dialog.getByRole("textbox").inputValue()).toBe("And the wind?");
  home.world.holds.release("tides");
  await said.getByText(answer).waitFor();
  await dialog.getByRole("button", { name: "Send" }).click();
  await said.getByText("It comes").waitFor();
  await dialog.getByRole("button", { name: "Stop" }).click();
  await said.getByText("Stopped").waitFor();
  expect(await said.getByText(answer).count()).toBe(1);

  // A question is answered where it was asked, though one has talked elsewhere since.
  home.devices[0]!.startTurn(CELLAR, [{ ask: "Red or white?", on: { Red: [{ say: "Red it is." }], else: [] } }]);
  await said.getByText("Red or white?").waitFor();
  await write("Red");
  await said.getByText("Red it is.").waitFor();

  // What needs a yes has the buttons of its chat, and the yes goes to that question.
  home.devices[0]!.startTurn(CELLAR, [
    { approve: "Pay the power company € 312?", on: { Approve: [{ say: "It is paid." }], else: [] } },
  ]);
  await said.getByText("Pay the power company").waitFor();
  await dialog.getByRole("button", { name: "Approve" }).click();
  await said.getByText("It is paid.").waitFor();
  await expect.poll(() => dialog.getByRole("button", { name: "Approve" }).count()).toBe(0);

  await write("What is for dinner?");
  await said.getByText("Soup or fish?").waitFor();
  await write("Soup");
  await said.getByText("Soup it is.").waitFor();
  // What the device remembers by now is what stands here already.
  await dialog.getByRole("button", { name: "Close" }).click();
  await page.getByRole("button", { name: /^Tolv: / }).click();
  await said.getByText("Soup it is.").waitFor();
  await page.waitForTimeout(500);
  const words = async () => (await said.innerText()).split("\n").filter(Boolean);
  await expect
    .poll(async () => (await words()).slice(-4))
    .toEqual(["What is for dinner?", "Soup or fish?", "Soup", "Soup it is."]);

  await dialog.getByRole("button", { name: "Open the chat" }).click();
  await page.waitForURL(/workspace\/chat\/main/);
  const chat = page.locator("[data-chat-panel]");
  await chat.getByText("And the wind?").waitFor();
  await expect
    .poll(() => Promise.all([answer, "When are the tides?"].map((text) => chat.getByText(text).count())))
    .toEqual([1, 1]);
});

test("an agent that couldn't finish says so until somebody has seen why, in the office and beside it, also after a reload", async () => {
  const scenario = {
    name: "failure",
    agents: [
      { id: "main", name: "Tolv", isMain: true },
      { id: "keeper", name: "Keeper" },
    ],
    sessions: [{ agent: "keeper", id: "morvane:u1:keeper:bills", title: "Bills" }],
    turns: [],
  };
  const { home, page } = await signedInApplication({ scenario, keep: temporaryFolder() });
  const forgetGraphics = () => {
    HTMLCanvasElement.prototype.getContext = () => null;
  };
  await page.addInitScript(forgetGraphics);
  await page.evaluate(forgetGraphics);
  await openOffice(page);
  await page.setViewportSize({ width: 1280, height: 700 });
  const keeper = page.getByRole("button", { name: "Keeper: Couldn’t finish" });
  const inRail = page.getByRole("button", { name: /^Bills.*Answer failed/ });
  await page.getByRole("button", { name: /^Keeper: / }).waitFor();
  const fail = { code: "provider_timeout", message: "timed out", recoverable: true };
  home.devices[0]!.startTurn("morvane:u1:keeper:bills", [{ say: "The first bill is" }, { fail }]);
  await keeper.waitFor();
  await inRail.waitFor();
  await page.reload();
  await inRail.waitFor();
  await keeper.click();
  await page
    .getByRole("dialog", { name: "Keeper" })
    .getByText(/took too long/)
    .waitFor();
  await expect.poll(() => inRail.count()).toBe(0);
});

test("what an agent made opens in the office, and windows that are left open there leave the keyboard to the chat", async () => {
  const made = "/data/agents/keeper/output/packing.md";
  const packing = { make: [{ path: made, size: 22 }] };
  const lists = [{ user: "What do we pack?", steps: [{ say: "All that you need." }, packing] }];
  const scenario = {
    name: "left open",
    agents: [
      { id: "main", name: "Tolv", isMain: true },
      { id: "keeper", name: "Keeper" },
    ],
    sessions: [{ agent: "keeper", id: "morvane:u1:keeper:lists", title: "Lists", turns: lists }],
    turns: [{ when: "tides", steps: [{ say: "High tide is at two.", holdAfter: 3, hold: "tides" }] }],
    files: { [made]: "# Boots and a raincoat" },
  };
  const { home, page } = await signedInApplication({ scenario, keep: temporaryFolder() });
  await page.evaluate(() => {
    HTMLCanvasElement.prototype.getContext = () => null;
  });
  await openOffice(page);
  await page.setViewportSize({ width: 1280, height: 700 });
  await page.getByRole("button", { name: /^Keeper: / }).click();
  const keeper = page.getByRole("dialog", { name: "Keeper" });
  const file = keeper.getByRole("button", { name: /packing\.md/ }).first();
  const opens = async () => {
    await file.click();
    await page.getByRole("heading", { name: "Boots and a raincoat" }).waitFor();
    await page.keyboard.press("Escape");
    await expect.poll(() => page.getByRole("heading", { name: "Boots and a raincoat" }).count()).toBe(0);
  };
  await opens();
  await keeper.getByRole("button", { name: "What it made" }).click();
  await opens();

  // What comes in before the eyes of the user is read, wherever else they look.
  await keeper.getByRole("button", { name: "What it made" }).click();
  await keeper.getByText("All that you need.").waitFor();
  home.devices[0]!.startTurn("morvane:u1:keeper:lists", [{ say: "And a hat." }]);
  await keeper.getByText("And a hat.").waitFor();
  const reads = () => home.world.journal.entries.filter(({ method }) => method === "PATCH").length;
  await expect.poll(reads).toBe(1);

  await page.getByRole("button", { name: /^Tolv: / }).click();
  await page.getByRole("dialog", { name: "Tolv" }).getByRole("button", { name: "Open the chat" }).click();
  await page.waitForURL(/workspace\/chat\/main/);
  const chat = page.locator("[data-chat-panel]");
  await chat.getByRole("textbox").fill("When are the tides?");
  await page.keyboard.press("Enter");
  await chat.getByText("High").waitFor();
  await page.keyboard.press("Escape");
  await expect.poll(() => chat.getByRole("button", { name: /^Stop/ }).count()).toBe(0);
  await page.keyboard.press("Control+k");
  await page.getByPlaceholder("Search all chats").waitFor();
  await page.keyboard.press("Escape");

  await page.evaluate(() => {
    location.hash = "#/workspace/agent-office";
  });
  await page.getByRole("dialog", { name: "Tolv" }).waitFor();
  await page.getByRole("button", { name: "Robin Vale" }).click();
  await page.getByRole("menuitem", { name: "Settings" }).click();
  const settings = page.locator("[data-settings-page]");
  await settings.waitFor();
  await page.keyboard.press("Escape");
  await expect.poll(() => settings.count()).toBe(0);
});

test("a picture that fails at once makes room for a list that works, and comes with another try", async () => {
  const { page } = await signedInApplication();
  await page.evaluate(() => {
    const gl = WebGL2RenderingContext.prototype;
    const real = Object.getOwnPropertyDescriptor(gl, "drawElements")!;
    gl.drawElements = () => {
      throw new Error("a bad driver");
    };
    Object.assign(globalThis, { mend: () => void Object.defineProperty(gl, "drawElements", real) });
  });
  await openOffice(page);
  const retry = page.getByRole("button", { name: "Try again" });
  await retry.waitFor();
  await page.getByRole("button", { name: /^Keeper: / }).click();
  await page.getByRole("dialog", { name: "Keeper" }).getByRole("button", { name: "Close" }).click();
  await expect.poll(() => page.locator("canvas[aria-hidden]").count()).toBe(0);
  await page.evaluate(() => (globalThis as unknown as { mend: () => void }).mend());
  await retry.click();
  await expect.poll(() => page.locator("[data-office-view] :focus").count()).toBe(1);
  await page.locator("canvas[data-office-scene-ready=true]").waitFor({ timeout: 200_000 });
});

test("without graphics everybody is a list that works; switched off, the office leaves the rail", async () => {
  const { page } = await signedInApplication();
  await page.evaluate(() => {
    HTMLCanvasElement.prototype.getContext = () => null;
  });
  await openOffice(page);
  await page.getByText("This computer can’t show 3D graphics.").waitFor();
  await page.getByRole("button", { name: /^Keeper: Free/ }).click();
  await page.getByRole("dialog", { name: "Keeper" }).getByRole("button", { name: "Open the chat" }).click();
  await page.waitForURL(/workspace\/chat\/keeper/);

  await page.getByRole("button", { name: "Office", exact: true }).click();
  await page.getByRole("button", { name: "Robin Vale" }).click();
  await page.getByRole("menuitem", { name: "Settings" }).click();
  await page.getByRole("button", { name: "General" }).click();
  await page.getByRole("switch", { name: "Office" }).click();
  await page.waitForURL(/workspace\/chat/);
  await page.getByRole("switch", { name: "Office" }).waitFor();
  await page.keyboard.press("Escape");
  await expect
    .poll(() => page.getByRole("button", { name: "Office", exact: true, includeHidden: true }).count())
    .toBe(0);
  await page.evaluate(() => {
    location.hash = "#/workspace/agent-office?focusAgentId=scout";
  });
  await page.waitForURL(/workspace\/chat/);
});
