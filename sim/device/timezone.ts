import { keptFor } from "./device.ts";

/** What the device's clock is set to. */
export const timeSettings = keptFor(() => ({ timezone: "Europe/Berlin", isSynced: true, timeServer: "" }));
export const timezoneOf = (device: Parameters<typeof timeSettings>[0]): string => timeSettings(device).timezone;
