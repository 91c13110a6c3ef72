import { screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { connectedPage } from "#test/support/connected-page.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { until } from "#test/support/until.ts";
import { PanelScheduledTasks } from "./panel-scheduled-tasks.tsx";

test("an agent's settings show its own tasks, and what still runs today", async () => {
  const { device } = await connectedPage();
  const { schedules } = device;
  schedules.jobs = [];
  const make = (agent: string, name: string) => {
    const job = schedules.create(agent, { name, prompt: "Look", schedule: "0 9 * * *", deliver: "origin" });
    Object.assign(job, { next_run_at: new Date().toISOString() });
  };
  make("main", "Mine");
  make("scout", "Not mine");
  await renderInRouter(<PanelScheduledTasks defaultAgentId="main" />);
  const user = userEvent.setup();
  await user.click(await screen.findByRole("button", { name: /^Today/ }));
  await user.click(await screen.findByRole("button", { name: /Mine/ }));
  const dialog = await screen.findByRole("dialog", { name: "Mine" });
  await until(() => dialog.textContent?.includes("It hasn’t run yet.") ?? false);
  expect(screen.queryByText("Not mine")).toBeNull();
});
