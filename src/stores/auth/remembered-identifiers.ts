import { REGIONS, type Region } from "#shared/cloud-protocol.ts";
import { factsOf } from "#shared/regions.ts";
import { formatCnPhone, isCnPhone, isEmail } from "#src/utils/account-identifiers.ts";
import { getRegion, type UserInfo } from "#src/utils/session/index.ts";
import { storage } from "#src/utils/storage/index.ts";

const keyOf = (region: Region) => `morvane_auth_identifier_${region.toLowerCase()}`;

/** Spares typing when a session has ended by itself. Signing out on purpose forgets it. */
export const rememberAuthIdentifier = (region: Region, identifier: string): boolean =>
  storage.keep(keyOf(region), identifier);
export const rememberedAuthIdentifier = (region: Region): string => storage.getString(keyOf(region)) ?? "";
export const forgetAuthIdentifiers = (): void => storage.deleteMany(REGIONS.map(keyOf));

/** The account may be known by another address by now. With a code for the former one its user would get a new account. */
export function followAuthIdentifier({ email, phone_number: phone = "" }: UserInfo): void {
  const region = getRegion();
  const isPhone = factsOf(region).signsInWith === "phone";
  // Some clouds write stars for a part of it.
  const isWhole = !(isPhone ? phone : email).includes("*");
  const own = isWhole && (isPhone ? isCnPhone(phone) && formatCnPhone(phone) : isEmail(email) && email);
  const known = rememberedAuthIdentifier(region);
  if (own && known && own !== known) rememberAuthIdentifier(region, own);
}
