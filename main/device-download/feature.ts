import { downloadCalls } from "#shared/bridge/device-calls.ts";
import { DEVICE_MEDIA_SCHEME } from "#shared/own-schemes.ts";
import { createDeviceMediaHandler } from "../device-media-stream/device-media-handler.ts";
import { parseDeviceMediaUrl } from "../device-media-stream/media-address.ts";
import { sendTo } from "../device/send-to.ts";
import { mayUse } from "../device/window-rights.ts";
import type { SendAgain } from "../device/watched-request.ts";
import type { Feature } from "../host.ts";
import { registerPrivilegedSchemes } from "../privileged-schemes.ts";
import { downloads } from "./save-file.ts";

/** Files of devices, played in pages or saved on this computer. */
export const deviceFiles: Feature = ({ shell, serve, devices, windows, tunnels, quit }) => {
  const media = createDeviceMediaHandler({ deviceOf: (sn) => devices.get(sn) });
  registerPrivilegedSchemes(shell, windows.ofMediaKey, {
    [DEVICE_MEDIA_SCHEME]: async (request, window) => {
      const asked = parseDeviceMediaUrl(request.url);
      if (!asked) return media(request);
      const { sn, pathWithQuery } = asked;
      if (!mayUse(devices, window, sn)) return new Response(null, { status: 403 });
      const send: SendAgain = (next) => sendTo(devices.get(sn), { ...next, sn, requestId: "" });
      if (window.page) await tunnels.leftovers.watches(window.page, pathWithQuery, send);
      return media(request);
    },
  });

  const ending = new AbortController();
  const writes = new Set<Promise<void>>();
  const onWrite = (writing: Promise<void>) => {
    writes.add(writing);
    writing.catch(() => {}).finally(() => writes.delete(writing));
  };
  quit.addStep("others", async () => {
    ending.abort(new Error("the application has ended"));
    await Promise.allSettled(writes);
  });
  serve(downloadCalls, downloads({ dialogs: shell.dialogs, media, devices, ending: ending.signal, onWrite }));
};
