import { factsOf, type Region } from "#shared/regions.ts";
import { useState, useSyncExternalStore } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { formatCnPhone } from "#src/utils/account-identifiers.ts";
import { firstCharacter } from "#src/utils/characters.ts";
import { getRegion, subscribeRegion, type UserInfo } from "#src/utils/session/index.ts";

/** What the account is called in the interface, if it has a name at all. */
const nameOf = (user: UserInfo | null): string | undefined =>
  [user?.name, user?.nickname, user?.preferred_username].find((name) => name?.trim() && !isPhoneOf(user, name));

const digitsOf = (text = "") => text.replace(/[\s()+-]/g, "");
/** A new account is called by its number, which isn't for everybody who looks at the screen. */
const isPhoneOf = (user: UserInfo | null, name: string): boolean =>
  /^\d{7,}$/.test(digitsOf(name)) && digitsOf(user?.phone_number).endsWith(digitsOf(name));

/** Outside mainland China a number is nobody's public name. */
const shownPhone = (number: string, region: Region) =>
  factsOf(region).phones === "china" ? formatCnPhone(number) : number.replace(/\d(?=\d{4})/g, "•");

/** Browsers keep a picture by its address. One with a query names its version itself, or is signed as it is. */
const versioned = (address: string | undefined, version: number | undefined) =>
  address && version && /^https?:[^?#]+$/.test(address) ? `${address}?v=${version}` : address;

/** How the signed-in account is shown. A picture that doesn't load gives way to the initial. */
export function useAccountDisplay() {
  const { t } = useTranslation("profile");
  const user = useAuthStore(({ userInfo }) => userInfo);
  const region = useSyncExternalStore(subscribeRegion, getRegion);
  const [missing, setMissing] = useState<string>();
  const picture = versioned(user?.avatar_url ?? user?.avatar, user?.avatar_version);
  // The profile may come late or not at all, and an account needs no name.
  const name = nameOf(user) ?? t("nav.defaultUserName");
  return {
    name,
    identifier: user?.email || (user?.phone_number ? shownPhone(user.phone_number, region) : ""),
    avatar: {
      avatarUrl: picture === missing ? undefined : picture,
      onAvatarError: () => setMissing(picture),
      initial: firstCharacter(name.trim()).toUpperCase(),
    },
  };
}
