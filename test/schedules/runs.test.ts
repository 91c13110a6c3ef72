import { expect, test } from "vitest";
import { drawn } from "../support/at-rest.ts";
import { chatPage } from "../support/chat-page.ts";

const agents = ["main", "keeper", "scout"].map((id) => ({
  id,
  name: id === "main" ? "Tolv" : id,
  isMain: id === "main",
}));

test("the runs of all tasks stand in one order, without a gap or a double, also while new ones come", async () => {
  const { home, page } = await chatPage({ agents });
  const { schedules } = home.devices[0]!;
  await page.getByRole("button", { name: "Schedules" }).click();
  await page.getByRole("tab", { name: "Runs" }).click();
  const rows = page.locator("[data-run]");
  await rows.first().waitFor();
  const frost = schedules.find("keeper", "frost")!;
  const main = page.getByRole("main");
  const seen = new Set<string>();
  /** What is in view stands as in a plain sort of all runs. */
  const look = async () => {
    const ids = await rows.evaluateAll((all) => all.map((row) => (row as HTMLElement).dataset["run"] ?? ""));
    const sorted = schedules.runs
      .toSorted((a, b) => b.finished_at - a.finished_at || (a.run_id < b.run_id ? -1 : 1))
      .map(({ run_id }) => run_id);
    const start = sorted.indexOf(ids[0] ?? "");
    expect(ids).toEqual(sorted.slice(start, start + ids.length));
    for (const id of ids) seen.add(id);
  };
  const before = schedules.runs.map(({ run_id }) => run_id);
  expect(before.length).toBeGreaterThanOrEqual(300);
  const more = main.getByRole("button", { name: "More", exact: true });
  for (let pages = 0; pages < 14; pages++) {
    if (pages === 5) {
      await schedules.run(frost);
      await page.evaluate(() => window.dispatchEvent(new Event("focus")));
    }
    await more.click();
    await look();
  }
  await more.waitFor({ state: "detached" });
  const scroll = (by: number) => rows.first().evaluate((row, by) => row.closest(".scroll-body")?.scrollBy(0, by), by);
  /** A busy computer may draw some rows only after they have passed. */
  const unseen = async () => {
    await scroll(-100_000);
    for (let step = 0; step < 60; step++) {
      await drawn(page);
      await look();
      await scroll(450);
    }
    return before.filter((id) => !seen.has(id));
  };
  await expect.poll(unseen).toEqual([]);
});

test("a failed run is repeated with one press, whatever gets lost, and leads back from the history", async () => {
  const turns = [{ when: "what the day holds", repeat: true, steps: [{ hold: "the day" }, { say: "A quiet day." }] }];
  const { home, page, holds } = await chatPage({ agents, turns });
  const device = home.devices[0]!;
  // This task rests on weekends. By Monday those of all others would stand before its last run.
  device.schedules.runs = device.schedules.runs.filter(({ job_id }) => job_id === "day");
  await page.getByRole("button", { name: "Schedules" }).click();
  await page.getByRole("tab", { name: "Runs" }).click();
  const failed = page
    .locator("[data-run]")
    .filter({ hasText: "What the day holds" })
    .filter({ hasText: "Failed" })
    .first();
  await failed.getByText("Your device had no connection to the internet.").waitFor();
  device.fail("POST /api/v1/agent/agents/main/cron/jobs/day/run", "lost-answer");
  await failed.getByRole("button", { name: "Try again" }).dblclick();
  await holds.held("the day");
  await failed.getByText("Trying again").waitFor();

  await failed.locator("[data-task-button]").click();
  const detail = page.getByRole("complementary", { name: "Scheduled task" });
  await detail.getByRole("button", { name: "Trying again" }).waitFor();
  holds.release("the day");
  await detail.getByText("Second attempt").first().waitFor();
  await detail.getByText(/^Tried again/).waitFor();
  expect(device.schedules.runs.filter(({ retry_of, job_id }) => job_id === "day" && retry_of).length).toBe(2);

  // A task that was deleted says so, and leads back.
  device.schedules.remove(device.schedules.find("main", "day")!);
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await page.getByText("This task no longer exists.").waitFor();
  await page.getByRole("button", { name: "Back to all tasks" }).click();
  await failed.waitFor();
});

test("files of a run come from its message in the chat, and are asked for once", async () => {
  const { home, page } = await chatPage({ agents });
  await page.getByRole("button", { name: "Schedules" }).click();
  await page.getByRole("button", { name: "Heating report", exact: true }).first().click();
  await page.getByText("heating-costs.csv").waitFor();
  const asked = home.world.journal.entries.filter(({ path }) => path.includes("task-report/history"));
  expect(asked).toHaveLength(1);
});
