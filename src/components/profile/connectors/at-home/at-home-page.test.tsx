import { screen, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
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

test("a device without one of the lists has nothing of the kind, and an agent's rights stand in the list", async () => {
  const { device } = await connectedPage(({ things }) => {
    const [door] = things.cameras.values();
    things.cameras.set("garden", { ...door!, camera_id: "garden", name: "Garden", enabled: false });
    things.cameras.set("roof", { ...door!, camera_id: "roof", name: "Roof" });
  });
  await useWorkspaceStore.getState().fetchAgents();
  device.fail("GET /api/v1/voice-endpoints", { status: 404 });
  await renderInRouter(<AtHomePage tabs={null} />);
  await screen.findByText("Camera · Turned off");
  await screen.findByText(/^Camera · Off for .Tolv/);
  expect(screen.queryByText("Some things at home couldn’t be loaded.")).toBeNull();
});

test("what went wrong with one camera isn't told of the next one that takes its place", async () => {
  const { device } = await connectedPage(({ things }) => {
    const [door] = things.cameras.values();
    things.cameras.set("garden", { ...door!, camera_id: "garden", name: "Garden" });
  });
  await renderInRouter(<AtHomePage tabs={null} />);
  const door = within(await screen.findByRole("region", { name: "Front door" }));
  device.fail("POST /api/v1/hardware-connectors/cameras/front-door/recording/prepare", { status: 403 });
  await userEvent.click(await door.findByRole("button", { name: "Record now" }));
  const trouble = "That didn’t work. Try again.";
  await door.findByText(trouble);
  device.things.cameras.get("front-door")!.enabled = false;
  // Whoever closes a dialog sees everything as it is now.
  await userEvent.click(door.getByRole("button", { name: "Settings" }));
  await screen.findByRole("dialog");
  await userEvent.keyboard("{Escape}");
  const garden = within(await screen.findByRole("region", { name: "Garden" }));
  expect(garden.queryByText(trouble)).toBeNull();
});
