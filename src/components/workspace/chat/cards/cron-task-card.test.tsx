import { render, screen, waitFor } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import type { CronTask } from "#src/utils/chat-text/cron-proposals.ts";
import { learnDeviceTimezone } from "#src/utils/schedule/zones.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { CronTaskCard } from "./cron-task-card.tsx";

const SESSION = "morvane:u1:main:1";
const job = {
  id: "j1",
  name: "Pay the rent",
  schedule: { kind: "cron", expr: "0 8 1 * *" },
  prompt: "Pay",
  enabled: true,
};

test("a task isn't deleted before the device has said which one that is", async () => {
  const { device, answer, asked } = await chatForTest();
  const request = "GET /api/v1/agent/agents/main/cron/jobs/j1";
  const task: CronTask = { mode: "delete", name: "An old reminder", jobId: "j1" };
  const card = (createdAt: string) => {
    const message = { id: "m", createdAt, cronTask: { ...task, status: "pending" } } as unknown as Message;
    return <CronTaskCard message={message} conversationId={SESSION} agentId="main" task={task} />;
  };
  for (const _ of [1, 2]) device.fail(request, { status: 500, json: { code: 500, msg: "busy" } });
  const { rerender } = render(card("1"));
  const remove = (await screen.findAllByRole<HTMLButtonElement>("button")).at(-1)!;
  await waitFor(() => expect(asked()).toContain(request));
  expect([remove.disabled, screen.queryByText("An old reminder")]).toEqual([true, null]);
  for (const _ of [1, 2]) answer(request, { job });
  rerender(card("2"));
  await screen.findByText("Pay the rent");
  expect(remove.disabled).toBe(false);
});

test("a changed task is told with the hour at which it will run by its own zone", async () => {
  const { answer } = await chatForTest();
  learnDeviceTimezone("Asia/Shanghai");
  onTestFinished(() => learnDeviceTimezone(undefined));
  const request = "GET /api/v1/agent/agents/main/cron/jobs/j1";
  for (const _ of [1, 2]) answer(request, { job: { ...job, timezone: "Asia/Tokyo" } });
  const task: CronTask = { mode: "edit", name: job.name, jobId: "j1", cronExpr: "0 9 * * *" };
  const message = { id: "m", createdAt: "1", cronTask: { ...task, status: "pending" } } as unknown as Message;
  render(<CronTaskCard message={message} conversationId={SESSION} agentId="main" task={task} />);
  expect(screen.getByText("0 9 * * *")).toBeTruthy();
  await screen.findByText("Every day at 08:00");
});

test("what is to be said in two minutes names its time", async () => {
  await chatForTest();
  const task: CronTask = { mode: "create", name: "Tea", schedule: "2m" };
  const createdAt = new Date().toISOString();
  const message = { id: "m", createdAt, cronTask: { ...task, status: "pending" } } as unknown as Message;
  render(<CronTaskCard message={message} conversationId={SESSION} agentId="main" task={task} />);
  expect(screen.getByText(/^(Today|Tomorrow), \d\d:\d\d$/)).toBeTruthy();
});
