import { Listeners } from "#shared/listeners.ts";

/** Hears of the device that has just begun to copy, move or pack files by itself. Whoever shows what it does looks then. */
export const fileOpStarted = new Listeners<[deviceSn: string]>();
