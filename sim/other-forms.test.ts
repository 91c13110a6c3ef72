import { expect, onTestFinished, test } from "vitest";
import { TestClient } from "./device/test-client.ts";

test("a device answers in the other form that clients have to take, and the journal tells no difference", async () => {
  const client = await TestClient.start({ scenario: { name: "forms", turns: [] } });
  onTestFinished(() => client.close());
  client.world.otherForms = false;
  const ask = async (path: string) => (await client.ask("GET", path)).data;
  const [usual, device] = [await ask("/api/v1/dav/credentials"), await ask("/api/v1/system/device")];
  client.world.otherForms = true;
  expect([usual, await ask("/api/v1/dav/credentials")]).toEqual([{ credentials: [] }, []]);
  expect([device, await ask("/api/v1/system/device")]).toEqual([
    expect.objectContaining({ device_name: "Study" }),
    expect.not.objectContaining({ device_sn: client.device.sn }),
  ]);
  const none = await client.fetch("GET", "/api/v1/channel/chat-created?kind=slack&agent_id=main");
  expect([none.status, await none.text()]).toEqual([404, "404 page not found"]);
  expect(client.world.journal.unknown).toEqual([]);
});
