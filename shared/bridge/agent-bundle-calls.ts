import {
  agentsAnswer,
  buildAnswer,
  bundleId,
  bundleProgress,
  describeAnswer,
  deviceAnswer,
  deviceTarget,
  doneAnswer,
  storeAnswer,
  storeTarget,
} from "../agent-bundles.ts";
import { filledText, optional, record, text } from "../readers.ts";
import { group, mainWindow, request, subscription } from "./kinds.ts";

const from = mainWindow;
const agent = record({ id: filledText(256), source: optional(text(64)), homeDir: optional(text(32_768)) });

/** Moves whole agents of this computer to a device. */
export const agentBundleCalls = group("agentBundles", {
  /** The agents that can be packed here; none where the tool for it is missing. */
  list: request({ answers: agentsAnswer, from }),
  build: request({ accepts: agent, answers: buildAnswer, from }),
  describe: request({ accepts: bundleId, answers: describeAnswer, from }),
  uploadToDevice: request({ accepts: deviceTarget, answers: deviceAnswer, from }),
  encryptAndUpload: request({ accepts: storeTarget, answers: storeAnswer, from }),
  discard: request({ accepts: bundleId, answers: doneAnswer, from }),
  onProgress: subscription({ gives: bundleProgress, to: mainWindow }),
});
