import { expect, test } from "vitest";
import { clientForTest } from "#test/support/device-client.ts";
import { muteSpeaker, switchCamera, switchPrinter } from "./switches.ts";

test("what is switched at home shows as it is, also when the answer gets lost", async () => {
  const { client, device } = await clientForTest();
  const { things } = device;
  const cellar = { printer_id: "cellar", name: "Cellar", provider: "moonraker", enabled: true, status: "enabled" };
  things.printers.set("cellar", cellar);
  things.pair(things.openPairing("main", 0).code, "Kitchen", 0);
  const [speaker = ""] = things.speakers.keys();
  const loses = (request: string) => device.fail(request, "lost-answer");

  loses("PUT /api/v1/hardware-connectors/cameras/*");
  expect(await switchCamera(client, "front-door", false)).toMatchObject({ enabled: false });
  loses("PUT /api/v1/hardware-connectors/printers/*");
  expect(await switchPrinter(client, "cellar", false)).toMatchObject({ enabled: false });
  loses("POST /api/v1/voice-endpoints/*");
  expect(await muteSpeaker(client, speaker, true)).toMatchObject({ software_muted: true });

  device.fail("POST /api/v1/voice-endpoints/*", "reset");
  await expect(muteSpeaker(client, speaker, false)).rejects.toThrow();
});
