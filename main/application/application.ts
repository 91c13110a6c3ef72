import { buildSettings } from "../build-settings.ts";
import { applicationCalls } from "#shared/bridge/application-calls.ts";
import { microphoneCalls } from "#shared/bridge/microphone-calls.ts";
import type { Feature } from "../host.ts";
import { systemVersion } from "./system-version.ts";

const MICROPHONE_SETTINGS = "x-apple.systempreferences:com.apple.preference.security?Privacy_Microphone";

/** Facts about the application and its computer, and what concerns it as a whole. */
export const application: Feature = ({ serve, shell, outside, relaunch, main }) => {
  serve(microphoneCalls, {
    openSystemSettings: async () =>
      shell.platform === "darwin" && (await shell.native.openOutside(MICROPHONE_SETTINGS)),
  });
  serve(applicationCalls, {
    getVersion: () => buildSettings.version,
    getSystemVersion: () => systemVersion(shell.platform),
    setTheme: (theme) => {
      shell.setTheme(theme);
      return theme === "system" ? { resolved: shell.appearance.dark ? "dark" : "light" } : {};
    },
    openExternal: (address) => void outside.openAllowedExternalUrl(address, "ipc"),
    openExternalChecked: (address) => outside.openExternalChecked(address),
    relaunch: ({ window }) => window === main.current && relaunch.request(window),
  });
};
