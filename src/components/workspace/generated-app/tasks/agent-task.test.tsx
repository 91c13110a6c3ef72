import { cleanup, fireEvent, screen, within } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { AppTasksPanel } from "./app-tasks-panel.tsx";

test("what an app's agent does can be paused, resumed and deleted; what the app does itself can't", async () => {
  onTestFinished(cleanup);
  await connectedPage();
  const client = getCurrentLocalServerClient()!;
  await renderInRouter(
    <AppTasksPanel client={client} appName="household-budget" agentId="app-household-budget" openChat={() => {}} />,
    "/workspace/apps",
  );
  const row = async (name: RegExp) => (await screen.findByRole("button", { name })).closest("li")!;
  fireEvent.click(await screen.findByRole("button", { name: /^Read new bills/ }));
  expect(within(await row(/^Read new bills/)).queryByRole("button", { name: "Run now" })).toBeNull();

  fireEvent.click(await screen.findByRole("button", { name: /^Look back at the month/ }));
  fireEvent.click(await screen.findByRole("button", { name: "Pause" }));
  fireEvent.click(await screen.findByRole("button", { name: "Resume" }));
  await screen.findByRole("button", { name: "Pause" });
  fireEvent.click(screen.getByRole("button", { name: "Delete" }));
  const question = within(await screen.findByRole("alertdialog"));
  await new Promise((done) => setTimeout(done, 700));
  fireEvent.click(question.getByRole("button", { name: "Delete" }));
  await expect.poll(() => screen.queryByRole("button", { name: /^Look back at the month/ })).toBeNull();
});

test("a task stays open when another one above it is deleted", async () => {
  onTestFinished(cleanup);
  const { device } = await connectedPage();
  const client = getCurrentLocalServerClient()!;
  await renderInRouter(
    <AppTasksPanel client={client} appName="household-budget" agentId="app-household-budget" openChat={() => {}} />,
    "/workspace/apps",
  );
  fireEvent.click(await screen.findByRole("button", { name: /^clean_up/ }));
  const { schedules } = device;
  schedules.remove(schedules.jobs.find(({ name }) => name === "Look back at the month")!);
  await expect.poll(() => screen.queryByRole("button", { name: /^Look back at the month/ })).toBeNull();
  screen.getByRole("button", { name: /^clean_up/, expanded: true });
});
