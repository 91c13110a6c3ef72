import { snMatches } from "#shared/device-serial.ts";
import { deviceBindingName, forgetDeviceName, withCachedDeviceName } from "#src/services/devices/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { offerDownload } from "#src/utils/offer-download.ts";
import { forgetUnsentOn, unsentTexts } from "../chat/kept/by-device.ts";

/** What was recorded and written for a device, and is only on this computer. */
export type WaitingHere = { deviceSn: string; recordings: number; texts: readonly string[] };

/** For all devices of the account, and for those that have left it: no other page leads to that. */
export async function listWaitingHere(): Promise<WaitingHere[]> {
  const recordings = (await desktop()?.recordings?.listWaiting?.()) ?? [];
  const texts = unsentTexts();
  return [...new Set([...recordings, ...texts.keys()])].map((deviceSn) => ({
    deviceSn,
    recordings: recordings.filter((sn) => sn === deviceSn).length,
    texts: texts.get(deviceSn) ?? [],
  }));
}

/** Undefined also where that can't be found out: nobody's way is barred by it. */
export const waitingFor = (deviceSn: string): Promise<WaitingHere | undefined> =>
  listWaitingHere().then(
    (all) => all.find((waiting) => snMatches(waiting.deviceSn, deviceSn)),
    (error: unknown) => {
      console.warn("[devices] what waits here can't be listed:", error);
      return undefined;
    },
  );

/** As it was last called, also after it has left the account. */
export const lastNameOf = (deviceSn: string): string =>
  deviceBindingName(withCachedDeviceName({ id: "", user_id: "", device_sn: deviceSn })) ?? deviceSn;

/** Copies it to where the user wants it; `title` asks for the place. False when they want it nowhere. */
export async function saveWaitingHere({ deviceSn, texts }: WaitingHere, title: string): Promise<boolean> {
  const name = lastNameOf(deviceSn);
  const text = texts.join("\n\n");
  const save = desktop()?.recordings?.saveWaiting;
  if (save) return save({ deviceSn, title, name, text });
  if (offerDownload(new Blob([text], { type: "text/plain;charset=utf-8" }), `${name}.txt`)) return true;
  throw new Error("the download couldn't begin");
}

export async function deleteWaitingHere({ deviceSn }: WaitingHere): Promise<void> {
  await desktop()?.recordings?.deleteWaiting?.(deviceSn);
  await forgetUnsentOn(deviceSn);
  forgetDeviceName(deviceSn);
}
