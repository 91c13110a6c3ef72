import { screen, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { renderInRouter } from "#test/support/in-router.tsx";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { until } from "#test/support/until.ts";
import { LoginDevicesPage } from "./login-devices-page.tsx";

test("a device that was signed out without an answer leaves the list, and nobody hears that it stays", async () => {
  const { home } = await signedInPage();
  await renderInRouter(<LoginDevicesPage />);
  home.clouds.Global.fail("DELETE /api/vorn/v1/me/sessions/*", "lost-answer");
  await userEvent.click(await screen.findByRole("button", { name: "Sign out: Old tablet" }));
  const question = within(await screen.findByRole("alertdialog"));
  const yes = question.getByRole<HTMLButtonElement>("button", { name: "Sign out" });
  await until(() => !yes.disabled);
  await userEvent.click(yes);
  // The list is away while it's read again.
  await expect
    .poll(() => [screen.queryByText("Old tablet"), screen.queryAllByText("Robin’s phone").length])
    .toEqual([null, 1]);
  expect(screen.queryByText(/^Couldn’t sign it out/)).toBeNull();
});
