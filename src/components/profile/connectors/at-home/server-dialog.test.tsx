import { cleanup, render, screen, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test, vi } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { listProtocolAdapters } from "#src/services/hardware/protocol.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { ServerDialog } from "./server-dialog.tsx";

/** A device with a server at home, and the way to its dialog. */
async function withServer() {
  const { client, device } = await clientForTest();
  onTestFinished(cleanup);
  const [adapter] = await listProtocolAdapters(client);
  if (!adapter) throw new Error("the device knows no way to a server");
  const films = {
    display_name: "Films",
    adapter_id: adapter.adapter_id,
    endpoint: `${adapter.endpoint_scheme}://192.168.1.30:445`,
    remote_root: "/films",
    username: "ada",
    secret: "nas-2026",
    requested_access: "read" as const,
  };
  const connection = await client.createProtocolConnection(films);
  const onClose = vi.fn<() => void>();
  const given = { client, adapter, connection, agent: undefined, origin: undefined, onClose };
  const open = () =>
    render(
      <KitProvider>
        <ServerDialog {...given} onChanged={() => {}} />
      </KitProvider>,
    );
  return { client, device, films, id: connection.connection_id, open, onClose };
}

test("a server that is opened again shows what was saved the last time", async () => {
  const { client, films, id, open } = await withServer();
  const folder = async () => (await screen.findByLabelText<HTMLInputElement>(/^Folder/)).value;
  const first = open();
  expect(await folder()).toBe("/films");
  first.unmount();
  await client.updateProtocolConnection(id, { ...films, remote_root: "/music" });
  open();
  expect(await folder()).toBe("/music");
});

test("a server whose removal got no answer is gone with the next try", async () => {
  const { device, open, onClose } = await withServer();
  open();
  const remove = async () => {
    await userEvent.click(await screen.findByRole("button", { name: "Remove", busy: false }));
    await userEvent.click(within(await screen.findByRole("alertdialog")).getByRole("button", { name: "Remove" }));
  };
  device.fail("DELETE /api/v1/hardware/protocol/connections/*", "lost-answer");
  await remove();
  await screen.findByRole("alert");
  await remove();
  await expect.poll(() => onClose.mock.calls.length).toBe(1);
});
