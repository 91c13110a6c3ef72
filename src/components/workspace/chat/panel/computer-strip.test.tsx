import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { useBrowserHostStore } from "#src/stores/pc-node/index.ts";
import { ComputerStrip } from "./computer-strip.tsx";

const inMinutes = (minutes: number) => ({
  state: "observing",
  app: "Notes",
  expires_at: Date.now() + minutes * 60_000,
});

test("an agent whose time in a program runs out gets more of it when the user says so", async () => {
  const decide = vi.fn(async () => inMinutes(10));
  globalThis.desktop = { pcUIHost: { decide } } as never;
  useBrowserHostStore.setState({ partition: "mine", pcUIStatus: { task: inMinutes(2) } as never });
  onTestFinished(() => {
    globalThis.desktop = undefined;
    useBrowserHostStore.setState(useBrowserHostStore.getInitialState(), true);
  });
  render(<ComputerStrip />);
  fireEvent.click(screen.getByRole("button", { name: "10 more minutes" }));
  await screen.findByText("The agent can use Notes for another 10 min");
  await waitFor(() => expect(screen.queryByRole("button", { name: "10 more minutes" })).toBeNull());
  expect(decide).toHaveBeenCalledWith({ partition: "mine", decision: "renew" });
});
