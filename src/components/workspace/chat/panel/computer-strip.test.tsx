import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { useBrowserHostStore } from "#src/stores/pc-node/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { showNoticesWith } from "#src/utils/notices.ts";
import { letAnswersRest } from "#test/support/answers-rest.ts";
import { ComputerStrip } from "./computer-strip.tsx";

const inMinutes = (minutes: number, state = "observing") => ({
  state,
  app: "Notes",
  expires_at: Date.now() + minutes * 60_000,
});

function agentInProgram(minutes: number, decide: (asked: { decision: string }) => Promise<object>, state?: string) {
  globalThis.desktop = { pcUIHost: { decide } } as never;
  const programSession = "morvane:u1:keeper:weekend";
  useBrowserHostStore.setState({
    partition: "mine",
    programSession,
    pcUIStatus: { task: inMinutes(minutes, state) } as never,
  });
  useWorkspaceStore.setState({ agents: [{ id: "keeper", name: "Keeper" }] as never });
  onTestFinished(() => {
    useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true);
    globalThis.desktop = undefined;
    useBrowserHostStore.setState(useBrowserHostStore.getInitialState(), true);
  });
  render(<ComputerStrip />);
}

test("an agent whose time in a program runs out gets more of it when the user says so", async () => {
  const decide = vi.fn(async () => inMinutes(10));
  agentInProgram(2, decide);
  fireEvent.click(screen.getByRole("button", { name: "10 more minutes" }));
  await screen.findByText(/Keeper.* can use Notes for another 10 min/);
  await waitFor(() => expect(screen.queryByRole("button", { name: "10 more minutes" })).toBeNull());
  expect(decide).toHaveBeenCalledWith({ partition: "mine", decision: "renew" });
});

test("in every chat stands who asks for other programs", async () => {
  agentInProgram(9, vi.fn(), "awaiting_task_authorization");
  await screen.findByText(/^.Keeper. is asking for your permission/);
  expect(screen.queryByRole("button", { name: "Pause" })).toBeNull();
});

test("a second press on Pause doesn't let the agent go on", async () => {
  letAnswersRest(60_000);
  const decide = vi.fn(async () => inMinutes(9, "paused_by_user"));
  agentInProgram(9, decide);
  fireEvent.click(screen.getByRole("button", { name: "Pause" }));
  fireEvent.click(await screen.findByRole("button", { name: "Resume" }));
  expect(decide.mock.calls).toEqual([[{ partition: "mine", decision: "pause" }]]);
});

test("who decides about an agent hears when that didn't work", async () => {
  const error = vi.fn();
  onTestFinished(showNoticesWith({ info: vi.fn(), warning: vi.fn(), error }));
  agentInProgram(9, async () => {
    throw new Error("nobody knows yet what became of an earlier step");
  });
  fireEvent.click(screen.getByRole("button", { name: "Pause" }));
  await waitFor(() => expect(error).toHaveBeenCalledOnce());
});
