import { OUTSIDE_STAND_IN_MARK, standInFor } from "#shared/outside-stand-in.ts";
import { servedSetting } from "./served-setting.ts";

/** Where a page in a plain browser finds an outside service: in a simulated home, at the page that plays it. */
export const outsidePage = (address: string): string => standInFor(address, servedSetting(OUTSIDE_STAND_IN_MARK));
