import type { Shell } from "#platform/shell.ts";
import type { downloadCalls } from "#shared/bridge/device-calls.ts";
import { DEVICE_MEDIA_SCHEME } from "#shared/own-schemes.ts";
import type { Handlers } from "../bridge/serve.ts";
import { mayReach, mayUse, type Devices } from "../device/window-rights.ts";
import { normalizeDownloadUrl, validateDeviceRequest } from "./download-address.ts";
import { describeJsonErrorEnvelope } from "./json-error.ts";
import { writeResponseBodyToFile } from "./save-response.ts";

type Options = {
  dialogs: Pick<Shell["dialogs"], "save">;
  /** Answers the device's files over whatever way leads to it, also when that changes on the way. */
  media: (request: Request) => Promise<Response>;
  devices: Devices;
  /** Fires when the application ends. */
  ending: AbortSignal;
  /** Told of every file that is being written, so that the application doesn't leave a part of one behind. */
  onWrite: (writing: Promise<void>) => void;
};

/** A download goes on when its page is gone: the user has chosen where the file shall be. */
export const downloads = ({
  dialogs,
  media,
  devices,
  ending,
  onWrite,
}: Options): Handlers<(typeof downloadCalls)["members"]> => ({
  downloadFile: async ({ url, filename, device }, { window }) => {
    try {
      const address = normalizeDownloadUrl(url);
      if (!address) throw new Error("invalid download address");
      const metadata = validateDeviceRequest(address, device);
      const allowed = metadata ? mayUse(devices, window, metadata.deviceSn) : mayReach(devices, window, url);
      if (!allowed) throw new Error("this window may not reach that address");
      const target = await dialogs.save({ name: filename.replaceAll(/[/\\:\p{Cc}]/gu, "_"), parent: window });
      if (!target) return { ok: false, canceled: true };
      const response = metadata
        ? await media(new Request(`${DEVICE_MEDIA_SCHEME}://${metadata.deviceSn}${address.pathname}${address.search}`))
        : await fetch(address);
      const error = await describeJsonErrorEnvelope(response);
      if (error ?? !response.ok) {
        // Nobody reads it, and it would hold its connection.
        await response.body?.cancel();
        throw new Error(error ?? `server answered ${response.status}`);
      }
      const writing = writeResponseBodyToFile(response, target, ending);
      onWrite(writing);
      await writing;
      return { ok: true, canceled: false };
    } catch (error) {
      return { ok: false, canceled: false, error: (error as Error).message };
    }
  },
});
