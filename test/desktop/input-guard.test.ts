import { createRequire } from "node:module";
import { expect, onTestFinished, test } from "vitest";
import { guardInput } from "#platform/linux/input-guard.ts";
import { XServer } from "#platform/linux/x-server.ts";
import { displayForTest, missing } from "#test/support/virtual-desktop.ts";

const [BUTTON_DOWN, BUTTON_UP] = [4, 5];

type Extension = Record<string, (...given: unknown[]) => void> & { firstEvent: number };
type Client = {
  require: (name: string, answer: (error: unknown, extension: Extension) => void) => void;
  pack_stream: { put: (request: Buffer) => void };
  terminate: () => void;
};
type Device = { deviceId: number; name: string };

/** The mouse on the table, as far as a screen that nobody sees has one. */
async function userMouse(root: number) {
  const { createClient } = createRequire(import.meta.url)("x11") as {
    createClient: (answer: (error: unknown, display: { client: Client }) => void) => void;
  };
  const { client } = await new Promise<{ client: Client }>((resolve) => {
    createClient((_, display) => resolve(display));
  });
  onTestFinished(() => client.terminate());
  const extension = (name: string) =>
    new Promise<Extension>((resolve) => client.require(name, (_, found) => resolve(found)));
  const devices = await extension("xinput");
  const sending = await extension("xtest");
  const all = await new Promise<Device[]>((resolve) => {
    devices["XIQueryDevice"]?.(0, (_: unknown, found: Device[]) => resolve(found));
  });
  const { deviceId } = all.find(({ name }) => name === "Xvfb mouse")!;
  return (kind: number, button: number) => {
    const { put } = client.pack_stream;
    // Events of a device that one can touch are numbered anew, from the extension's first.
    client.pack_stream.put = (request) => {
      request[35] = deviceId;
      put.call(client.pack_stream, request);
    };
    sending["FakeInput"]?.(devices.firstEvent + kind - 1, button, 0, root, 0, 0);
    client.pack_stream.put = put;
  };
}

test.skipIf(missing("Xvfb", "openbox"))(
  "the user's press isn't taken for the agent's, which is on its way",
  async () => {
    await displayForTest();
    const server = await XServer.connect();
    onTestFinished(() => server.end());
    const input = await server.extension("xtest");
    const guard = await guardInput(server);
    for (const kind of [BUTTON_DOWN, BUTTON_UP]) {
      guard.sends(kind, 1);
      input["FakeInput"]?.(kind, 1, 0, server.root, 0, 0);
    }
    await guard.settle();
    expect(guard.isTouched?.()).toBe(false);

    const touch = await userMouse(server.root);
    guard.sends(BUTTON_DOWN, 1);
    touch(BUTTON_DOWN, 1);
    await expect.poll(() => guard.isTouched?.()).toBe(true);
    expect(guard.check).toThrow("the user acts");
    touch(BUTTON_UP, 1);
  },
);
