import { standingNow, type UserInfo } from "#src/utils/session/index.ts";
import { persistUserInfo, useAuthStore } from "../auth/index.ts";
import { settle } from "./settle.ts";

/** Changes the profile, which then shows in all windows. `holds` finds the change in what the cloud knows. */
export function changeProfile(
  change: () => Promise<UserInfo>,
  holds: (profile: UserInfo) => boolean | undefined,
): Promise<void> {
  const standing = standingNow();
  return settle(
    async () => persistUserInfo(await change(), standing, useAuthStore.setState),
    async () => {
      await useAuthStore.getState().refreshUserInfo();
      const { userInfo } = useAuthStore.getState();
      return userInfo === null ? false : holds(userInfo);
    },
  );
}
