import type { Region } from "#shared/regions.ts";

/** What leads to a region's accounts, wherever it stands. */
export const regionWords = {
  CN: "regionSwitch.switchToCn",
  Global: "regionSwitch.switchToGlobal",
} as const satisfies Record<Region, string>;
