import { buildSettings } from "../build-settings.ts";
import { applicationCalls } from "#shared/bridge/application-calls.ts";
import type { Feature } from "../host.ts";
import { systemVersion } from "./system-version.ts";

/** Facts about the application and its computer, and what concerns it as a whole. */
export const application: Feature = ({ serve, shell, outside, relaunch, main }) => {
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
