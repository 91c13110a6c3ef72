import { cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { clientForTest } from "#test/support/device-client.ts";
import { SmartHomeDialog } from "./smart-home-dialog.tsx";

test("a lamp that was just taken from agents isn't given back to them because another one is added", async () => {
  const { client } = await clientForTest();
  onTestFinished(cleanup);
  await client.turnLocalSmartHome("start");
  await client.saveSmartHomeSelection("local", ["light.hall"]);
  render(
    <KitProvider>
      <SmartHomeDialog client={client} onChanged={() => {}} onClose={() => {}} />
    </KitProvider>,
  );
  const isTicked = async (name: RegExp) =>
    (await screen.findByRole("checkbox", { name })).getAttribute("aria-checked") === "true";
  expect(await isTicked(/^Hall/)).toBe(true);
  await userEvent.click(screen.getByRole("checkbox", { name: /^Hall/ }));
  await userEvent.type(await screen.findByRole("textbox"), "34970112332");
  await userEvent.click(await screen.findByRole("button", { name: "Add", busy: false }));
  expect(await isTicked(/^Lamp 2332/)).toBe(false);
  expect(await isTicked(/^Hall/)).toBe(false);
});
