import { rememberedFor } from "./remembered.ts";

/** What the device's clock is set to. */
export const timeSettings = rememberedFor("time", ({ language }) => ({
  timezone: language === "zh" ? "Asia/Shanghai" : "Europe/Berlin",
  isSynced: true,
  timeServer: "",
}));
export const timezoneOf = (device: Parameters<typeof timeSettings>[0]): string => timeSettings(device).timezone;
