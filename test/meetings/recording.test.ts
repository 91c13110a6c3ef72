import { spawn } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { openDesktop } from "#platform/desktop/open-desktop.ts";
import { findBrowser } from "#platform/find-browser.ts";
import { noticesForTest } from "../support/notices.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";
import { displayForTest, missing, sessionBusForTest } from "../support/virtual-desktop.ts";
import { applicationThatHears, pactl, recordMore, tonesIn } from "./recorded.ts";

test.skipIf(missing("pulseaudio", "pactl"))("a recording has both voices, from its beginning to its end", async () => {
  const { page, record } = await applicationThatHears();
  await record();
  await recordMore(page, 4);
  await page.getByRole("button", { name: "Finish" }).click();
  await page.getByText("Still on this computer").waitFor();
  // The next Enter mustn't begin another one.
  await expect.poll(() => page.locator(":focus").textContent()).toMatch(/^New recording/);
  const { seconds, microphone, speaker } = await tonesIn(page);
  expect(seconds).toBeGreaterThan(4);
  // The last piece may be shorter than it claims.
  expect(Math.min(...microphone.slice(0, -1))).toBeGreaterThan(0.02);
  expect(Math.min(...speaker.slice(0, -1))).toBeGreaterThan(0.02);
  expect(pactl("list", "short", "sources")).not.toContain("Computer_sound");
});

test.skipIf(missing("pulseaudio", "pactl", "Xvfb", "openbox"))(
  "where no input has it, the computer's sound comes with the shared screen",
  async () => {
    await displayForTest();
    const browser = join(temporaryFolder(), "browser");
    // Here the browser agrees by itself, and Linux has the sound only with these.
    const agrees =
      "--enable-features=PulseaudioLoopbackForScreenShare --auto-select-screen-capture-source --system-audio-capture-default_checked";
    writeFileSync(browser, `#!/bin/sh\nexec '${findBrowser()}' "$@" ${agrees}\n`, { mode: 0o755 });
    const { page } = await applicationThatHears({ MORVANE_BROWSER: browser }, false);
    await page.evaluate(() => {
      const { meetingSystemAudio } = (globalThis as unknown as { desktop: Record<string, Record<string, unknown>> })
        .desktop;
      meetingSystemAudio!["begin"] = async () => "";
    });
    await page.getByRole("button", { name: "Record", exact: true }).click();
    await page.getByText("Your microphone and this computer’s audio").waitFor();
    await recordMore(page, 3);
    await page.getByRole("button", { name: "Finish" }).click();
    await page.getByText("Still on this computer").waitFor();
    const { microphone, speaker } = await tonesIn(page);
    expect(Math.min(microphone.at(0) ?? 0, speaker.at(-2) ?? 0)).toBeGreaterThan(0.02);
  },
);

test.skipIf(missing("pulseaudio", "pactl", "Xvfb", "openbox", "xterm"))(
  "whoever goes on in another program sees the recording there, and their keys stay with that program",
  async () => {
    await displayForTest();
    const { record } = await applicationThatHears({}, false);
    const user = await openDesktop();
    onTestFinished(() => user.end());
    await record();
    const terminal = spawn("xterm", ["-T", "Notes"], { stdio: "ignore" });
    onTestFinished(() => void terminal.kill());
    const small = async () => (await user.windows!.all()).filter(({ bounds }) => bounds.width < 300).length;
    await expect.poll(small).toBe(1);
    await expect.poll(async () => (await user.windows!.front())?.title).toBe("Notes");
  },
);

test.skipIf(missing("pulseaudio", "pactl", "Xvfb", "openbox", "xterm", "dbus-daemon"))(
  "who talks in another program hears within seconds that their microphone is gone, once",
  async () => {
    await sessionBusForTest();
    await displayForTest();
    const { shown } = await noticesForTest();
    const { record } = await applicationThatHears({}, false);
    const user = await openDesktop();
    onTestFinished(() => user.end());
    await record();
    const terminal = spawn("xterm", ["-T", "Call"], { stdio: "ignore" });
    onTestFinished(() => void terminal.kill());
    await expect.poll(async () => (await user.windows!.front())?.title).toBe("Call");
    pactl("unload-module", /^(\d+)\t.*source_name=microphone/m.exec(pactl("list", "short", "modules"))?.[1] ?? "");
    await expect.poll(() => shown).toEqual(["Recording"]);
    await pause(3000);
    expect(shown).toHaveLength(1);
  },
);

/** By hand, with more of them. */
const CHANGES = Number(process.env["MORVANE_TEST_CHANGES"] ?? 2);

test.skipIf(missing("pulseaudio", "pactl"))("inputs that come and go leave one recording without a gap", async () => {
  const { page, record } = await applicationThatHears();
  await record();
  let plugged = /^(\d+)\t.*source_name=microphone/m.exec(pactl("list", "short", "modules"))?.[1] ?? "";
  for (let change = 0; change < CHANGES; change++) {
    pactl("unload-module", plugged);
    await page.getByText("Only this computer’s audio, not your microphone").waitFor();
    pactl("set-default-sink", change % 2 ? "speaker" : "headphones");
    plugged = pactl("load-module", "module-remap-source", "master=room.monitor", "source_name=microphone").trim();
    await page.getByText("Your microphone and this computer’s audio").waitFor();
  }
  await recordMore(page, 2);
  await page.getByRole("button", { name: "Finish" }).click();
  await page.getByText("Still on this computer").waitFor();
  const { speaker, microphone } = await tonesIn(page);
  // A change of the speaker may take its voice for a moment, not for two seconds.
  const silences =
    speaker
      .map((strength) => (strength < 0.02 ? "." : "#"))
      .join("")
      .match(/\.+/g) ?? [];
  expect(Math.max(0, ...silences.map(({ length }) => length / 2))).toBeLessThan(2);
  expect(Math.min(microphone.at(0) ?? 0, microphone.at(-2) ?? 0)).toBeGreaterThan(0.02);
});

/** A computer with a second microphone, which hears nothing, and on which either can be chosen as the default. */
async function twoMicrophones() {
  const { page, record } = await applicationThatHears();
  const quiet = ["master=headphones.monitor", "source_name=quiet", "source_properties=device.description=Quiet"];
  pactl("load-module", "module-remap-source", ...quiet);
  // Other systems than Linux say which one is the default, and their browser gives the old one to whoever asks for it.
  const choose = (name: string, isLocked = false) =>
    page.evaluate(
      ([chosen, locked]) => {
        const { mediaDevices } = navigator;
        const isDefault = ({ kind, deviceId }: MediaDeviceInfo) => kind === "audioinput" && deviceId === "default";
        const asked = { looks: 0, opened: 0 };
        mediaDevices.enumerateDevices = async () => {
          asked.looks++;
          const devices = await MediaDevices.prototype.enumerateDevices.call(mediaDevices);
          const { groupId, label } = devices.find((device) => device.label === chosen)!;
          const standIn = { kind: "audioinput", deviceId: "default", groupId, label: `Default - ${label}` };
          return devices.map((device) => (isDefault(device) ? (standIn as MediaDeviceInfo) : device));
        };
        mediaDevices.getUserMedia = async (wanted) => {
          asked.opened++;
          if (!locked) return MediaDevices.prototype.getUserMedia.call(mediaDevices, wanted);
          throw new DOMException("locked", "NotReadableError");
        };
        Object.assign(globalThis, { asked });
      },
      [name, isLocked] as const,
    );
  /** How often the recording has looked at the microphones, and opened one, since the last choice. */
  const asked = () =>
    page.evaluate(() => (globalThis as unknown as { asked: { looks: number; opened: number } }).asked);
  const sourceOf = (name: string) =>
    new RegExp(`^(\\d+)\\t${name}\\t`, "m").exec(pactl("list", "short", "sources"))?.[1];
  const listeners = (name: string) =>
    pactl("list", "short", "source-outputs")
      .split("\n")
      .map((line) => line.split("\t"))
      .filter(([, source, , driver]) => source === sourceOf(name) && driver === "protocol-native.c").length;
  const heard = () => [listeners("microphone"), listeners("quiet")];
  return { page, record, choose, asked, heard };
}

test.skipIf(missing("pulseaudio", "pactl"))("a recording goes along with the default microphone", async () => {
  const { page, record, choose, asked, heard } = await twoMicrophones();
  await choose("Microphone");
  await record();
  await choose("Quiet", true);
  await expect.poll(async () => (await asked()).opened).toBeGreaterThan(1);
  expect(heard()).toEqual([1, 0]);
  await choose("Quiet");
  await page.getByText("The recording now uses another microphone.").waitFor();
  await expect.poll(heard).toEqual([0, 1]);
  await recordMore(page, 3);
  await choose("Microphone");
  await expect.poll(heard).toEqual([1, 0]);
  await recordMore(page, 2);
  await page.getByRole("button", { name: "Finish" }).click();
  await page.getByText("Still on this computer").waitFor();
  const { microphone } = await tonesIn(page);
  const heardThen = microphone.slice(0, -1).map((strength) => (strength < 0.02 ? "." : "#"));
  expect(heardThen.join("")).toMatch(/^#.*\.{2}.*#$/);
});

test.skipIf(missing("pulseaudio", "pactl"))(
  "a microphone that gives nothing is left alone as long as another is heard",
  async () => {
    const { record, choose, asked, heard } = await twoMicrophones();
    await choose("Microphone");
    await record();
    pactl("suspend-source", "quiet", "1");
    await choose("Quiet");
    await expect.poll(heard).toEqual([1, 1]);
    await expect.poll(heard, { timeout: 30_000 }).toEqual([1, 0]);
    const { looks } = await asked();
    await expect.poll(async () => (await asked()).looks).toBeGreaterThan(looks + 2);
    expect([(await asked()).opened, ...heard()]).toEqual([1, 1, 0]);
    pactl("unload-module", /^(\d+)\t.*source_name=microphone/m.exec(pactl("list", "short", "modules"))?.[1] ?? "");
    await expect.poll(async () => [(await asked()).opened, ...heard()]).toEqual([2, 0, 1]);
  },
);

test.skipIf(missing("pulseaudio", "pactl"))("a recording goes on with a sound server that begins anew", async () => {
  const { page, record, startSoundAgain } = await applicationThatHears();
  await record();
  await recordMore(page, 2);
  await startSoundAgain();
  const listeners = () => pactl("list", "short", "source-outputs").match(/protocol-native/g)?.length;
  await expect.poll(listeners).toBe(2);
  await recordMore(page, 3);
  await page.getByRole("button", { name: "Finish" }).click();
  await page.getByText("Still on this computer").waitFor();
  const { speaker, microphone } = await tonesIn(page);
  for (const voice of [speaker, microphone])
    expect(Math.min(voice.at(0) ?? 0, voice.at(-2) ?? 0)).toBeGreaterThan(0.02);
});
