import { screen, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { connectedPage } from "#test/support/connected-page.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { AtHomePage } from "./at-home-page.tsx";

test("a thing whose removal got no answer has gone from the list once its dialog is closed", async () => {
  const { device } = await connectedPage(({ things }) => things.pair(things.openPairing("main", 0).code, "Kitchen", 0));
  await renderInRouter(<AtHomePage tabs={null} />);
  const press = async (name: string) => userEvent.click(await screen.findByRole("button", { name, busy: false }));
  await press("Kitchen");
  device.fail("DELETE /api/v1/voice-endpoints/*", "lost-answer");
  await press("Remove");
  await userEvent.click(within(await screen.findByRole("alertdialog")).getByRole("button", { name: "Remove" }));
  await within(await screen.findByRole("dialog")).findByRole("alert");
  await userEvent.keyboard("{Escape}");
  await expect.poll(() => screen.queryByRole("button", { name: "Kitchen" })).toBeNull();
});
