import { useState, useSyncExternalStore } from "react";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { formatCnPhone } from "#src/utils/account-identifiers.ts";
import { firstCharacter } from "#src/utils/characters.ts";
import { getRegion, subscribeRegion, type UserInfo } from "#src/utils/session/index.ts";

/** What the account is called in the interface. */
const nameOf = (user: UserInfo | null): string =>
  user ? user.nickname || user.name || user.preferred_username || user.email || (user.phone_number ?? "") : "";

/** Outside mainland China a number is nobody's public name. */
const shownPhone = (number: string, region: string) =>
  region === "CN" ? formatCnPhone(number) : number.replace(/\d(?=\d{4})/g, "•");

/** How the signed-in account is shown. A picture that doesn't load gives way to the initial. */
export function useAccountDisplay() {
  const user = useAuthStore(({ userInfo }) => userInfo);
  const region = useSyncExternalStore(subscribeRegion, getRegion);
  const [missing, setMissing] = useState<string>();
  const picture = user?.avatar_url ?? user?.avatar;
  const name = nameOf(user);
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
