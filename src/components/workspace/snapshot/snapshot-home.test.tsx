import { act, cleanup, render, screen, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { createSnapshotApi } from "#src/services/local-server/domains/snapshots.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useSnapshotStore } from "#src/stores/snapshots/store.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { SnapshotHomeEmbedded } from "./snapshot-home.tsx";
import { SnapshotModal } from "./snapshot-modal.tsx";

/** The snapshots of a device with one folder, of which one was taken. */
async function opened(isFolderOpen: boolean) {
  const home = await clientForTest();
  const { client, device, files } = home;
  mkdirSync(join(files, "House"));
  writeFileSync(join(files, "House", "Roof.txt"), "slates");
  const api = createSnapshotApi(client);
  const [house] = await api.listTargets();
  const { snapshotId } = await api.createManualSnapshot(undefined, house!.id);
  await device.quiet();
  useSnapshotStore.getState().reset(null);
  onTestFinished(cleanup);
  const open = () =>
    render(
      <KitProvider>
        <SnapshotHomeEmbedded
          client={client}
          onRestored={() => {}}
          initialTargetId={isFolderOpen ? house!.id : undefined}
        />
      </KitProvider>,
    );
  const page = open();
  const openAgain = () => {
    page.unmount();
    open();
  };
  const press = async (name: string) => {
    const button = await screen.findByRole<HTMLButtonElement>("button", { name, busy: false });
    // While the device is at something else, it takes no press.
    await expect.poll(() => button.disabled).toBe(false);
    await userEvent.click(button);
  };
  const answer = async (name: string) => {
    const question = await screen.findByRole("alertdialog");
    await userEvent.click(within(question).getByRole("button", { name }));
  };
  return { ...home, api, snapshotId, press, answer, openAgain };
}

test("whoever brings back more takes it from the same snapshot, not from what the device kept before", async () => {
  const { asked, snapshotId, press, answer } = await opened(true);
  const restores = () => asked().filter((request) => request.endsWith("/restore"));
  for (const times of [1, 2]) {
    await press("Restore everything");
    const { length } = useSnapshotStore.getState().snapshots;
    await answer("Restore everything");
    await expect.poll(() => useSnapshotStore.getState().snapshots.length).toBe(length + 1);
    expect(restores()).toHaveLength(times);
  }
  expect(new Set(restores())).toEqual(new Set([`POST /api/v1/file/snapshot/snapshots/${snapshotId}/restore`]));
});

test("whoever looks around in the newest snapshot stays in it when another one is taken", async () => {
  const { asked, snapshotId, press, answer } = await opened(true);
  await userEvent.click(await screen.findByText("Name"));
  const { length } = useSnapshotStore.getState().snapshots;
  await press("Take one now");
  await expect.poll(() => useSnapshotStore.getState().snapshots.length).toBe(length + 1);
  await press("Restore everything");
  await answer("Restore everything");
  await expect
    .poll(() => asked().filter((request) => request.endsWith("/restore")))
    .toEqual([`POST /api/v1/file/snapshot/snapshots/${snapshotId}/restore`]);
});

test("a folder that the device no longer protects isn't shown as protected because the answer was lost", async () => {
  const { device, answer } = await opened(false);
  const protection = await screen.findByRole("switch", { name: /House/ });
  await expect.poll(() => protection.getAttribute("aria-checked")).toBe("true");
  device.fail("PATCH /api/v1/file/snapshot/targets/*", "lost-answer");
  await userEvent.click(protection);
  await answer("Stop snapshots");
  await expect.poll(() => protection.getAttribute("aria-checked")).toBe("false");
});

test("a new note on a snapshot leaves it kept for ever, as another window has decided meanwhile", async () => {
  const { api, snapshotId, press } = await opened(true);
  await press("More actions for this snapshot");
  await userEvent.click(await screen.findByRole("menuitem", { name: "Add a note" }));
  await api.updateSnapshot(snapshotId, { keepForever: true });
  await userEvent.type(await screen.findByRole("textbox"), "Before the storm");
  await press("Save");
  const stored = async () => (await api.listSnapshots()).items.find(({ id }) => id === snapshotId);
  await expect.poll(stored).toMatchObject({ description: "Before the storm", keepForever: true });
});

test("whoever opens the snapshots again sees whether they are still taken", async () => {
  const { api, openAgain } = await opened(false);
  const state = () => screen.queryByRole("switch", { name: "Take snapshots" })?.getAttribute("aria-checked");
  await expect.poll(state).toBe("true");
  await api.setProtection(false);
  openAgain();
  await expect.poll(state).toBe("false");
});

test("whoever plans when snapshots are taken goes on with that while the device is sought anew", async () => {
  await connectedPage();
  onTestFinished(cleanup);
  render(
    <KitProvider>
      <SnapshotModal open onClose={() => {}} />
    </KitProvider>,
  );
  await userEvent.click(await screen.findByRole("button", { name: /^(Every|Once)/ }));
  const weekly = await screen.findByRole("radio", { name: "Every week" });
  await userEvent.click(weekly);
  await act(async () => useConnectionStore.setState({ result: null, phase: "reconnecting" }));
  expect([weekly.isConnected, weekly.getAttribute("aria-checked")]).toEqual([true, "true"]);
});
