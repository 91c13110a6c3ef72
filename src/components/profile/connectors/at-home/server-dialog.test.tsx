import { cleanup, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { listProtocolAdapters } from "#src/services/hardware/protocol.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { ServerDialog } from "./server-dialog.tsx";

test("a server that is opened again shows what was saved the last time", async () => {
  const { client } = await clientForTest();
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
  const nothing = () => {};
  const given = { client, adapter, connection, agent: undefined, origin: undefined };
  const open = () =>
    render(
      <KitProvider>
        <ServerDialog {...given} onChanged={nothing} onClose={nothing} />
      </KitProvider>,
    );
  const folder = async () => (await screen.findByLabelText<HTMLInputElement>(/^Folder/)).value;
  const first = open();
  expect(await folder()).toBe("/films");
  first.unmount();
  await client.updateProtocolConnection(connection.connection_id, { ...films, remote_root: "/music" });
  open();
  expect(await folder()).toBe("/music");
});
