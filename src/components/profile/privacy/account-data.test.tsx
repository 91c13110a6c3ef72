import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { CloudModels } from "./account-data.tsx";

test("whoever couldn't take back the consent to cloud models can try again once the cloud is back", async () => {
  const { home } = await signedInPage();
  render(<CloudModels />);
  const isOn = async () => (await screen.findByRole("switch")).getAttribute("aria-checked");
  await expect.poll(isOn).toBe("true");
  home.world.refuses = ({ path }) =>
    path.startsWith("/api/vorn/v1/cloud/") ? { status: 503, json: { code: "unavailable" } } : undefined;
  fireEvent.click(screen.getByRole("switch"));
  const again = await screen.findByRole("button", { name: "Try again" });
  delete home.world.refuses;
  fireEvent.click(again);
  await expect.poll(isOn).toBe("true");
});
