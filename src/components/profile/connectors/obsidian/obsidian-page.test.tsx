import { screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { connectedPage } from "#test/support/connected-page.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { ObsidianPage } from "./obsidian-page.tsx";

test("who reaches the user's notes shows as it is, also when the device's answer got lost", async () => {
  const { device } = await connectedPage();
  await renderInRouter(<ObsidianPage />);
  const isFree = (control: HTMLElement) => !control.matches(":disabled, [aria-disabled=true]");

  const share = await screen.findByRole("switch", { name: "Let programs use its files" });
  const isShared = () => [share.getAttribute("aria-checked"), isFree(share)];
  expect(isShared()).toEqual(["true", true]);
  device.fail("PUT /api/v1/dav/state", "lost-answer");
  await userEvent.click(share);
  await expect.poll(isShared).toEqual(["false", true]);

  const [agent] = await screen.findAllByRole("button", { name: /: Nothing$/ });
  if (!agent) throw new Error("the page names no agent");
  device.fail("PUT /api/v1/agent/agents/*", "lost-answer");
  await userEvent.click(agent);
  await userEvent.click(await screen.findByRole("option", { name: "Read" }));
  await expect.poll(() => [agent.textContent.split(":")[1], isFree(agent)]).toEqual(["Read", true]);
});
