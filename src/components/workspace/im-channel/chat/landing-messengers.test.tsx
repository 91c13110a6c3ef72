import { cleanup, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { LandingMessengers } from "./landing-messengers.tsx";

test("a new chat shows on which messengers its agent answers, and on which it could", async () => {
  await connectedPage();
  onTestFinished(cleanup);
  await expect.poll(() => useWorkspaceStore.getState().fetchAgents()).toBe(true);
  await renderInRouter(<LandingMessengers agent={{ id: "main" }} />);
  // One that still waits for its owner isn't called connected.
  await screen.findByRole("button", { name: "DingTalk, Waiting for you" });
  const names = screen.getAllByRole("button").map((button) => button.getAttribute("aria-label"));
  expect(names.filter((name) => name?.endsWith(", Connected")).length).toBeGreaterThan(0);
  expect(names.filter((name) => name?.endsWith(", Add")).length).toBeGreaterThan(0);
});
