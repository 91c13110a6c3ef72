import { downloadCalls } from "#shared/bridge/device-calls.ts";
import { DEVICE_MEDIA_SCHEME } from "#shared/own-schemes.ts";
import { createDeviceMediaHandler } from "../device-media-stream/device-media-handler.ts";
import type { Feature } from "../host.ts";
import { registerPrivilegedSchemes } from "../privileged-schemes.ts";
import { downloads } from "./save-file.ts";

/** Files of devices, played in pages or saved on this computer. */
export const deviceFiles: Feature = ({ shell, serve, devices }) => {
  const media = createDeviceMediaHandler({ deviceOf: (sn) => devices.get(sn) });
  registerPrivilegedSchemes(shell, { [DEVICE_MEDIA_SCHEME]: media });
  serve(downloadCalls, downloads({ dialogs: shell.dialogs, media, devices }));
};
