import { flag, oneOf, optional, record, text } from "../readers.ts";
import { everyWindow, fixed, group, mainWindow, request } from "./kinds.ts";

const address = text(16_384);

export const applicationCalls = group("", {
  platform: fixed({ value: (page) => page.platform, to: everyWindow }),
  computerName: fixed({ value: ({ computerName = "" }) => computerName, to: mainWindow }),
  /** What the system calls the switch that lets applications reach the local network. */
  localNetworkSettingsName: fixed({
    value: ({ platform }) => (platform === "win32" ? "Windows Firewall" : "Local Network"),
    to: everyWindow,
  }),
  /** Features that pages offer only when this host has them. */
  capabilities: fixed({
    value: () => ({
      desktopPet: false,
      taskCenterFileDownload: true,
      deviceMediaStream: true,
      meetingRecordsNotificationTarget: false,
    }),
    to: everyWindow,
  }),
  getVersion: request({ answers: text(64), from: everyWindow }),
  getSystemVersion: request({ answers: text(256), from: mainWindow }),
  /** For "system" the answer says what that is now. */
  setTheme: request({
    accepts: oneOf("dark", "light", "system"),
    answers: record({ resolved: optional(oneOf("dark", "light")) }),
    refused: null,
    from: mainWindow,
  }),
  openExternal: request({ accepts: address, from: everyWindow }),
  /** True when the system took the address, not when the other application showed it. */
  openExternalChecked: request({ accepts: address, answers: flag, refused: false, from: mainWindow }),
  /** Starts the application again, so that waiting updates apply. False when something keeps it from ending. */
  relaunch: request({ answers: flag, refused: false, from: mainWindow }),
});
