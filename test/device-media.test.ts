import { createHash } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { DEVICE_MEDIA_SCHEME, servedAddress } from "#shared/own-schemes.ts";
import { SIMULATED_HOME_SETTING } from "#shared/cloud-addresses.ts";
import { startApplication } from "./support/application.ts";
import { deviceForTest } from "./support/device-for-test.ts";
import { recording, SECONDS } from "./support/recording.ts";
import { temporaryFolder } from "./support/temporary-folder.ts";

test("a player plays and seeks, and a page reads every byte, while the way to the device changes", async () => {
  const files = temporaryFolder();
  const file = recording();
  await writeFile(join(files, "noise.wav"), file);
  const { device, token, world } = await deviceForTest({ files });
  const { sn, host, port } = device;
  // The tunnel's end stands for another address of the device.
  const addresses = [host, "127.0.0.1"].map((host, at) => ({ host, port: at ? device.tunnel.api : port }));
  const application = await startApplication(temporaryFolder(), { [SIMULATED_HOME_SETTING]: "1" });
  const page = await application.page();
  await page.evaluate((listed) => globalThis.desktop?.deviceConnections?.syncBindings?.(0, 1, [listed]), {
    sn,
    shape: "device" as const,
    addresses,
    peerId: null,
  });
  const key = await page.evaluate(() => globalThis.desktop?.deviceConnections?.mediaKey);
  const media = `${DEVICE_MEDIA_SCHEME}://${sn}/api/v1/file/view?path=%2Fnoise.wav&token=${token}`;
  const address = servedAddress(media, key ?? "");

  const seek = (seconds: number) =>
    page.evaluate(
      async ([address, seconds]) => {
        let player = document.querySelector("video");
        if (!player) {
          player = document.createElement("video");
          player.muted = true;
          player.src = address;
          document.body.append(player);
          await player.play();
        }
        player.currentTime = seconds;
        // On a slow computer it may have come to its end, and rests there.
        void player.play();
        await new Promise<void>((resolve, reject) => {
          player.addEventListener("timeupdate", () => player.currentTime > seconds && resolve());
          player.addEventListener("error", () => reject(new Error(player.error?.message)));
        });
        return player.duration;
      },
      [address, seconds] as const,
    );
  const readAll = () =>
    page.evaluate(async (address) => {
      const bytes = await (await fetch(address)).arrayBuffer();
      const digest = new Uint8Array(await crypto.subtle.digest("SHA-256", bytes));
      return [...digest].map((byte) => byte.toString(16).padStart(2, "0")).join("");
    }, address);
  const whole = createHash("sha256").update(file).digest("hex");

  expect(await seek(10)).toBe(SECONDS);
  device.fail("GET /api/v1/file/view", { cutAfter: 5_000_000 });
  const read = readAll();
  device.lan = false;
  expect(await seek(100)).toBe(SECONDS);
  expect(await read).toBe(whole);
  device.lan = true;
  await device.settled();
  expect(await seek(40)).toBe(SECONDS);
  expect(await readAll()).toBe(whole);
  const ways = new Set(world.journal.entries.filter(({ path }) => path.endsWith("/view")).map(({ route }) => route));
  expect(ways).toEqual(new Set(["lan", "tunnel"]));
});
