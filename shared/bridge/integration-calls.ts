import { parseIntegrationSettingsTarget, type IntegrationSettingsTarget } from "../integration-settings.ts";
import { flag, type Reader } from "../readers.ts";
import { group, mainWindow, request, subscription } from "./kinds.ts";

const target: Reader<IntegrationSettingsTarget> = (value) => parseIntegrationSettingsTarget(value) ?? undefined;

/** A detached chat has no settings of its own and asks the main window to show them. */
export const integrationCalls = group("window", {
  openIntegrationSettings: request({ accepts: target, answers: flag, refused: false, from: ["detached-chat"] }),
  onIntegrationSettings: subscription({ gives: target, to: mainWindow }),
});
