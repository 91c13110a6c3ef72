import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { restingPlace } from "#test/support/at-rest.ts";
import { componentPage, openProfile } from "#test/support/pages.ts";

async function open(gallery: string) {
  const page = await (await openProfile()).newPage();
  const errors: string[] = [];
  page.on("pageerror", ({ message }) => errors.push(message));
  page.on("console", (said) => said.type() === "error" && errors.push(said.text()));
  await page.goto(`${componentPage("test/kit/galleries-page.tsx")}?${gallery}`);
  await page.locator("[data-specimen]").first().waitFor();
  return { page, errors };
}

/** Specimens that are empty, or wider than their place. What scrolls within itself isn't. */
const faults = (page: Page) =>
  page.locator("[data-specimen]").evaluateAll((specimens) => {
    const isCut = (element: Element | null): boolean =>
      element !== null && (getComputedStyle(element).overflowX !== "visible" || isCut(element.parentElement));
    return specimens.flatMap((specimen) => {
      const name = specimen.getAttribute("data-specimen") ?? "";
      const frame = specimen.getBoundingClientRect();
      const content = specimen.querySelector(":scope > :last-child");
      if (!content || content.getBoundingClientRect().height < 4) return [`${name} is empty`];
      const wide = [...specimen.querySelectorAll("*")].find((part) => {
        const { right, width } = part.getBoundingClientRect();
        if (width < 2 || right <= frame.right + 1) return false;
        let around = part.parentElement;
        while (around && around !== specimen && getComputedStyle(around).overflowX === "visible")
          around = around.parentElement;
        return around === specimen || !isCut(around);
      });
      return wide ? [`${name} is too narrow for ${wide.outerHTML.slice(0, 160)}`] : [];
    });
  });

async function inEveryLook(page: Page, look: (name: string) => Promise<void>) {
  for (const theme of ["Light", "Dark"])
    for (const language of ["English", "中文"]) {
      await page.getByRole("radio", { name: theme, exact: true }).click();
      await page.getByRole("radio", { name: language, exact: true }).click();
      await page.waitForFunction(
        (lang) => document.documentElement.lang.startsWith(lang),
        language === "English" ? "en" : "zh",
      );
      await look(`${theme}, ${language}`);
    }
}

test.each(["kit", "notices", "dialogs", "documents", "chat", "fixtures"])(
  "every specimen of the gallery “%s” has room in both themes and languages, and none is empty",
  async (gallery) => {
    const { page, errors } = await open(gallery);
    const views = gallery === "chat" ? ["States", "Playback", "Markdown"] : [undefined];
    for (const view of views) {
      if (view) await page.getByRole("tab", { name: view }).click();
      if (view === "Playback") await page.getByRole("slider").fill("40000");
      await inEveryLook(page, async (name) => {
        await expect.poll(() => faults(page), { message: name }).toEqual([]);
        if (process.env["SHOT"])
          await page.screenshot({ path: `${process.env["SHOT"]}${gallery}-${view}-${name}.png` });
      });
    }
    expect(errors).toEqual([]);
  },
);

test("every dialog opens within the window and can be left, and every notice comes", async () => {
  const { page, errors } = await open("dialogs");
  const dialog = page.locator("[role=dialog], [role=alertdialog]");
  for (const opener of await page.getByRole("button", { name: /^(Ask|Open)$/ }).all()) {
    await opener.click();
    const { y, height } = await restingPlace(dialog);
    expect([y >= 0, y + height <= 720]).toEqual([true, true]);
    await page.keyboard.press("Escape");
    const leave = page.getByRole("button", { name: "Discard" });
    await expect.poll(async () => (await dialog.count()) === 0 || (await leave.isVisible())).toBe(true);
    if (await leave.isVisible()) await leave.click();
    // Two of them may be on their way out.
    await expect.poll(() => dialog.count()).toBe(0);
  }
  await page.goto(page.url().replace("dialogs", "notices"));
  const notices = page.locator("[data-sonner-toast]");
  // They go by themselves, and on a busy computer before the last one has come.
  const seen = ["The summary is ready", "Connected"].map((text) => notices.getByText(text, { exact: true }).waitFor());
  for (const raise of await page.getByRole("button", { name: "Show" }).all()) await raise.click();
  await Promise.all(seen);
  expect(errors).toEqual([]);
});

test("the design page shows both values of each token and leaves the theme as it was; a filter leaves what it finds", async () => {
  const { page } = await open("kit");
  const isDark = () => page.evaluate(() => document.documentElement.classList.contains("dark"));
  const canvas = page.locator("[data-token='--bg-canvas']");
  for (const theme of ["Dark", "Light"]) {
    await page.getByRole("radio", { name: theme, exact: true }).click();
    await page.reload();
    await canvas.getByText(/^#f2f1ed \/ #\w{6}$/).waitFor();
    expect(await isDark()).toBe(theme === "Dark");
  }
  await page.getByPlaceholder("Filter").fill(" BUTTON ");
  await expect
    .poll(() =>
      page.locator("[data-specimen]").evaluateAll((all) => all.map((one) => one.getAttribute("data-specimen"))),
    )
    .toEqual(["Buttons", "Interaction"]);
});

test("the chat's states stand in five groups, and begin anew when they are asked to", async () => {
  const { page } = await open("chat");
  const states = page.locator("[data-gallery-state]");
  const counts = { All: 41, Messages: 9, Thinking: 6, Tools: 11, "Beside it": 8, Questions: 7 };
  for (const [name, count] of Object.entries(counts)) {
    await page.getByRole("button", { name: `${name} ${count}`, exact: true }).click();
    await expect.poll(() => states.count()).toBe(count);
  }
  await page.getByRole("button", { name: "All 41" }).click();
  const detail = page.locator("[data-gallery-state=toolDetail]").getByRole("button").first();
  const isOpen = () => detail.getAttribute("aria-expanded");
  await expect.poll(isOpen).toBe("true");
  await detail.click();
  await expect.poll(isOpen).toBe("false");
  await page.getByRole("button", { name: "Reset" }).click();
  await expect.poll(isOpen).toBe("true");
  await page.locator("[data-gallery-state=completed]").getByText("32s").waitFor();
  await page.locator("[data-gallery-state=aborted]").getByText("12s").waitFor();
  await expect.poll(() => page.locator("[data-gallery-state=userFailed] [inert]").count()).toBe(1);
});

test("the talk's clock stands still while the playback does", async () => {
  const { page } = await open("chat");
  await page.getByRole("tab", { name: "Playback" }).click();
  const clock = page.locator("[data-chat-worked-duration]");
  await page.getByRole("slider").fill("11800");
  await expect.poll(() => clock.innerText()).toBe("10s");
  await page.waitForTimeout(1500);
  expect(await clock.innerText()).toBe("10s");
  await page.getByRole("slider").fill("16800");
  await expect.poll(() => clock.innerText()).toBe("15s");
  await page.getByRole("slider").fill("40000");
  await page.getByText("412 kWh more").waitFor();
  await page.getByRole("button", { name: "Answers" }).click();
  expect(await page.getByRole("slider").inputValue()).toBe("27000");
});

test("what is typed before the conversation is known is still there afterwards", async () => {
  const { page, errors } = await open("fixtures");
  const composer = page.getByRole("region", { name: "late session chat input" }).locator("[data-chat-composer]");
  await composer.fill("Typed early");
  await page.getByText("The conversation is there.").waitFor();
  expect(await composer.inputValue()).toBe("Typed early");
  await page.getByRole("region", { name: "running todo checkpoint" }).getByText("Ask the heat pump").waitFor();
  const card = page.getByRole("region", { name: "connector authorization card" });
  // What agrees to something takes no press in the moment in which it comes into view.
  await card.getByRole("button").scrollIntoViewIfNeeded();
  await card.getByRole("button").click();
  await page.getByText("Connector drawer requested").waitFor();
  expect(errors).toEqual([]);
});
