import { REGIONS, type Region } from "#shared/cloud-protocol.ts";
import { storage } from "#src/utils/storage/index.ts";

const keyOf = (region: Region) => `morvane_auth_identifier_${region.toLowerCase()}`;

/** Spares typing when a session has ended by itself. Signing out on purpose forgets it. */
export const rememberAuthIdentifier = (region: Region, identifier: string): boolean =>
  storage.keep(keyOf(region), identifier);
export const rememberedAuthIdentifier = (region: Region): string => storage.getString(keyOf(region)) ?? "";
export const forgetAuthIdentifiers = (): void => storage.deleteMany(REGIONS.map(keyOf));
