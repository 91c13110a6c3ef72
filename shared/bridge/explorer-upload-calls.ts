import { explorerPayload, uploadContext } from "../explorer-upload.ts";
import { constant, either, flag, record } from "../readers.ts";
import { group, mainWindow, oneWay, request, subscription } from "./kinds.ts";

const from = mainWindow;

/** Files that the user has sent from the menu of Windows' Explorer. */
export const explorerUploadCalls = group("explorerUploads", {
  /** Whether the page can take them. Without it they wait a little. */
  setReady: oneWay({ accepts: flag, from }),
  /** The device that gets them; null for none. */
  configure: request({
    accepts: either(uploadContext, constant(null)),
    answers: record({ configured: flag }),
    refused: { configured: false },
    from,
  }),
  onPayload: subscription({ gives: explorerPayload, to: mainWindow }),
});
