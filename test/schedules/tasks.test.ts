import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import type { SimulatedDevice } from "#sim/device-and-cloud.ts";
import type { Home } from "#sim/home.ts";
import { expectAccessible } from "../support/accessible.ts";
import { chatPage } from "../support/chat-page.ts";
import { signedInApplication } from "../support/signed-in-application.ts";

const agents = [{ id: "main", name: "Tolv", isMain: true }];
/** Before the page has read any of the device's own tasks, these take their place. */
const planned = (plan: (schedules: SimulatedDevice["schedules"]) => void) => ({
  prepare: ({ devices: [device] }: Home) => {
    device!.schedules.jobs = [];
    plan(device!.schedules);
  },
});
const nothing = planned(() => {});
const task = (at: number) => ({ name: `Task ${at}`, prompt: "Look", schedule: "0 9 * * *", deliver: "origin" });

test("a task from the form runs at its minute, and its report stands in the conversation", async () => {
  const turns = [{ when: "library books", steps: [{ say: "Two books are due on Friday." }], repeat: true }];
  const { home, page } = await chatPage({ agents, turns }, { timezoneId: "Pacific/Auckland" }, nothing);
  const device = home.devices[0]!;
  await page.getByRole("button", { name: "Schedules" }).click();
  await page.getByText("Nothing planned yet").first().waitFor();
  await page.getByRole("button", { name: "New task" }).first().click();
  await page.getByText("Fill in a form").click();
  const form = page.getByRole("dialog", { name: "New task" });
  const create = form.getByRole("button", { name: "Create task" });
  await create.click();
  await form.getByText("Give the task a name.").waitFor();
  await page.keyboard.type("Books");
  await form.getByLabel("What should be done?").fill("Which library books are due?");
  // Whose nine o'clock is meant is said, since there are two.
  await form.getByText("In your device’s time zone (Europe/Berlin).").waitFor();
  device.fail("POST /api/v1/agent/agents/main/cron/jobs", "lost-answer");
  await create.dblclick();
  await form.waitFor({ state: "detached" });
  await page.getByText("Every day at 09:00 · Tolv").waitFor();
  expect(device.schedules.jobs.map(({ name, schedule }) => [name, schedule.expr])).toEqual([["Books", "0 9 * * *"]]);

  await home.world.putForward(Date.parse(device.schedules.jobs[0]?.next_run_at ?? "") + 1000 - Date.now());
  await page.getByRole("button", { name: "Books", exact: true }).first().click();
  const sheet = page.getByRole("complementary", { name: "Scheduled task" });
  await sheet.getByRole("button", { name: "More", exact: true }).first().click();
  await page.getByText("Open its chat").click();
  await page.getByText("Two books are due on Friday.").first().waitFor();
  expect(device.schedules.runs.filter(({ job_name }) => job_name === "Books")).toHaveLength(1);
  await expectAccessible(page);
});

test("of a thousand tasks only those in view are drawn, and one that changes alone", async () => {
  const thousand = planned((schedules) => {
    for (let at = 0; at < 1000; at++) schedules.create("main", task(at));
  });
  const { home, page } = await chatPage({ agents }, {}, thousand);
  const { schedules } = home.devices[0]!;
  await page.getByRole("button", { name: "Schedules" }).click();
  const rows = page.locator("[data-task]");
  await rows.first().waitFor();
  expect(await rows.count()).toBeLessThan(60);
  const drawn = await page.evaluateHandle(() => {
    const drawn = new Set<string>();
    const rowOf = (node: Node) =>
      (node instanceof Element ? node : node.parentElement)?.closest<HTMLElement>("[data-task]");
    new MutationObserver((changes) => {
      for (const { target } of changes) {
        const row = rowOf(target);
        if (row) drawn.add(row.dataset["task"]!);
      }
    }).observe(document.querySelector("[data-module-surface]")!, {
      childList: true,
      characterData: true,
      subtree: true,
    });
    return drawn;
  });
  const name = await rows.nth(2).locator("[data-task-button]").textContent();
  const job = schedules.jobs.find((one) => one.name === name)!;
  let times = 0;
  // On a busy computer something that all of them tell may come only now.
  const drawnWithOne = async () => {
    await drawn.evaluate((tasks) => tasks.clear());
    schedules.change(job, { name: `Changed ${++times}` });
    await page.evaluate(() => window.dispatchEvent(new Event("focus")));
    await page.getByRole("button", { name: job.name, exact: true }).waitFor();
    return drawn.evaluate((tasks) => tasks.size);
  };
  await expect.poll(drawnWithOne).toBe(1);
});

test("a proposal shows what the device would get, and is carried out once", async () => {
  const action = {
    mode: "create",
    name: "Letters",
    schedule_human: "Fridays",
    schedule: "* * * * *",
    prompt: "Sum up the letters.",
    deliver: { mode: "origin" },
  };
  const say = `Fridays it is.\n\n\`\`\`morvane-cron-action\n${JSON.stringify(action)}\n\`\`\``;
  const { home, page, composer } = await chatPage({ agents, turns: [{ steps: [{ say }] }] }, {}, nothing);
  const { schedules } = home.devices[0]!;
  await composer.fill("Every Friday, please");
  await composer.press("Enter");
  await page.getByText("Every minute").waitFor();
  expect([await page.getByText("morvane-cron").count(), schedules.jobs.length]).toEqual([0, 0]);
  await page.getByRole("button", { name: "Plan it" }).dblclick();
  await page.getByText("Planned.").waitFor();
  // The question is now the task, and leads to it.
  await expect.poll(() => page.getByText("Plan this task?").count()).toBe(0);
  await page.getByRole("button", { name: "Open the task" }).click();
  await page.getByRole("dialog", { name: "Scheduled task" }).getByRole("heading", { name: "Letters" }).waitFor();
  await page.keyboard.press("Escape");
  // Another client, or this one without its memory, sees what the device has.
  await page.evaluate(() => localStorage.removeItem("morvane_cron_answers"));
  await page.reload();
  await page.getByText("Planned.").waitFor();
  expect(schedules.jobs.map(({ name }) => name)).toEqual(["Letters"]);
});

test("who changes a plan that no form shows is led to the agent", async () => {
  const origin = { platform: "morvane_agent", chat_id: "morvane:u1:main:gone", chat_name: "" };
  const often = planned((schedules) => {
    schedules.create("main", { name: "Look at the pump", prompt: "Look", schedule: "every 30m", origin });
    Object.assign(schedules.jobs[0]!, { last_run_at: new Date().toISOString() });
  });
  const { page, composer } = await chatPage({ agents }, {}, often);
  await page.getByRole("button", { name: "Schedules" }).click();
  await page.getByText("Chat deleted").waitFor();
  await page.getByRole("main").getByRole("button", { name: "Look at the pump", exact: true }).click();
  await page.getByRole("button", { name: "Edit", exact: true }).click();
  await page.getByRole("button", { name: "Change it in the chat" }).click();
  await expect.poll(() => composer.inputValue()).toContain("Change the scheduled task “Look at the pump”");
});

test("a task that one deletes leaves with its sheet, also when the answer is lost", async () => {
  const { home, page } = await chatPage({ agents });
  const device = home.devices[0]!;
  await page.getByRole("button", { name: "Schedules" }).click();
  await page.getByRole("main").getByRole("button", { name: "Heating report", exact: true }).click();
  // Also while a question lies over it.
  const sheet = page.getByRole("complementary", { name: "Scheduled task", includeHidden: true });
  await sheet.getByRole("button", { name: "More", exact: true }).first().click();
  await page.getByRole("menuitem", { name: "Delete" }).click();
  device.fail("DELETE /api/v1/agent/agents/main/cron/jobs/report", "lost-answer");
  await page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
  await sheet.waitFor({ state: "detached" });
  expect(device.schedules.find("main", "report")).toBeUndefined();
});

test("nothing is said of a start any more once another device is in use", async () => {
  const { page, home } = await signedInApplication();
  home.devices[0]!.fail("POST /api/v1/agent/agents/main/cron/jobs/day/run", { hold: "run" });
  await page.getByRole("button", { name: "Schedules" }).click();
  await page.getByRole("main").getByRole("button", { name: "What the day holds", exact: true }).click();
  await page.getByRole("button", { name: "Run now" }).click();
  const said = page.getByText("Starting", { exact: true });
  await said.waitFor();
  await home.world.holds.held("run");
  await page.getByRole("button", { name: "Robin Vale" }).click();
  await page.getByRole("menuitem", { name: "Settings" }).click();
  await page.getByRole("button", { name: "Devices" }).click();
  await page.getByRole("button", { name: "Use this device: Cabin" }).click();
  await said.waitFor({ state: "detached" });
  home.world.holds.release("run");
  await page.getByRole("button", { name: "Use this device: Study" }).waitFor();
  expect(await said.count()).toBe(0);
});

test("the keyboard goes on at the next task when one is deleted in the list, or in its sheet", async () => {
  const six = planned((schedules) => {
    for (let at = 0; at < 6; at++) schedules.create("main", task(at));
  });
  const { page } = await chatPage({ agents }, { reducedMotion: "no-preference" }, six);
  await page.getByRole("button", { name: "Schedules" }).click();
  const rows = page.locator("[data-task-button]");
  await expect.poll(() => rows.count()).toBe(6);
  const names = await rows.allTextContents();
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  const agree = () => page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).press("Enter");
  await rows.nth(1).press("Delete");
  await agree();
  await expect.poll(focused).toBe(names[2]);
  await rows.nth(1).press("Enter");
  await page
    .getByRole("complementary", { name: "Scheduled task" })
    .getByRole("button", { name: "More" })
    .press("Enter");
  await page.getByRole("menuitem", { name: "Delete" }).press("Enter");
  await agree();
  await expect.poll(focused).toBe(names[3]);
  expect(await rows.allTextContents()).toEqual(names.toSpliced(1, 2));
});

test("what is being written in a form outlives its window, and leaves alone what has changed since", async () => {
  const { home, page } = await chatPage({ agents });
  const { schedules } = home.devices[0]!;
  const report = schedules.find("main", "report")!;
  const other = await page.context().newPage();
  await other.goto("/");
  const open = async (window: Page) => {
    await window.getByRole("button", { name: "Schedules" }).click();
    await window.getByRole("main").getByRole("button", { name: report.name, exact: true }).click();
    await window.getByRole("button", { name: "Edit", exact: true }).click();
    return window.getByRole("dialog", { name: "Change the task" });
  };
  const promptIn = (form: Locator) => form.getByLabel("What should be done?");
  const kept = () =>
    other.evaluate(() => {
      const { scopes } = JSON.parse(localStorage.getItem("morvane_chat_drafts") ?? '{"scopes":{}}') as {
        scopes: Record<string, { drafts: object }>;
      };
      return Object.values(scopes).flatMap(({ drafts }) => Object.keys(drafts));
    });
  await promptIn(await open(page)).fill("Is the cellar warm?");
  await expect.poll(kept).toEqual([expect.stringMatching(/^form task .*\n/)]);
  // Somebody still writes there.
  const form = await open(other);
  expect(await promptIn(form).inputValue()).toBe(report.prompt);
  await page.close();
  await expect.poll(kept).toEqual([expect.stringMatching(/^form task .*$/)]);
  await other.keyboard.press("Escape");
  await form.waitFor({ state: "detached" });
  schedules.change(report, { name: "Warmth" });
  await other.reload();
  await open(other);
  expect([await promptIn(form).inputValue(), await form.getByLabel("Name").inputValue()]).toEqual([
    "Is the cellar warm?",
    "Warmth",
  ]);
  await form.getByRole("button", { name: "Save" }).click();
  await form.waitFor({ state: "detached" });
  expect([report.prompt, report.name, await kept()]).toEqual(["Is the cellar warm?", "Warmth", []]);
});

test("a window that ends while its new task is on the way leaves one task, also when its form is sent again", async () => {
  const { home, page } = await chatPage({ agents }, {}, nothing);
  const device = home.devices[0]!;
  const other = await page.context().newPage();
  await other.goto("/");
  const open = async (window: Page) => {
    await window.getByRole("button", { name: "Schedules" }).click();
    await window.getByRole("button", { name: "New task" }).first().click();
    await window.getByText("Fill in a form").click();
    return window.getByRole("dialog", { name: "New task" });
  };
  const form = await open(page);
  await form.getByLabel("Name").fill("Books");
  await form.getByLabel("What should be done?").fill("Which library books are due?");
  // The device takes it, and its answer never comes.
  await page.route(/\/cron\/jobs$/, async (route) => {
    if (route.request().method() === "POST") await route.fetch();
    else await route.continue();
  });
  await form.getByRole("button", { name: "Create task" }).click();
  await expect.poll(() => device.schedules.jobs.length).toBe(1);
  await page.close();
  const again = await open(other);
  await expect.poll(() => again.getByLabel("Name").inputValue()).toBe("Books");
  await again.getByRole("button", { name: "Create task" }).click();
  await again.waitFor({ state: "detached" });
  expect(device.schedules.jobs.map(({ name }) => name)).toEqual(["Books"]);
});
