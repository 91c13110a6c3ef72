import { factsOf } from "#shared/regions.ts";
import { useEffect, useState, useSyncExternalStore } from "react";
import { AccountAvatar } from "#src/components/ui/account-avatar.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { InfoPanel, SettingsNavigationRow } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { t as say, useTranslation } from "#src/i18n/profile.ts";
import { uploadVornProfileAvatar } from "#src/services/account/index.ts";
import { prefetchAccountSecurityMethod } from "#src/services/account/security/index.ts";
import { changeProfile, UnconfirmedError } from "#src/stores/account-security/index.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { formatAccountPhoneNumber, maskedEmail } from "#src/utils/account-phone.ts";
import { getRegion, subscribeRegion } from "#src/utils/session/index.ts";
import { AvatarDialog } from "../avatar/avatar-dialog.tsx";
import { useSettingsNav } from "../settings/use-settings-nav.ts";
import { useAccountDisplay } from "./account-display.ts";
import { WechatAccountRow } from "./wechat-row.tsx";

async function savePicture(avatar: File): Promise<string | undefined> {
  const before = useAuthStore.getState().userInfo?.avatar_url;
  const { name, type } = avatar;
  const bytes = new Uint8Array(await avatar.arrayBuffer());
  try {
    await changeProfile(
      () => uploadVornProfileAvatar({ name, type, bytes }),
      // An address that never changes doesn't tell.
      ({ avatar_url: now }) => now !== before || (before && !before.includes("?") ? undefined : false),
    );
    return undefined;
  } catch (error) {
    return say(error instanceof UnconfirmedError ? "profile:avatar.unknown" : "profile:avatar.failed");
  }
}

/** The page of the change asks again if it fails, and tells what went wrong. */
const beginAhead = (change: Parameters<typeof prefetchAccountSecurityMethod>[0]) =>
  void prefetchAccountSecurityMethod(change).catch(() => {});

/** Who the user is, how the cloud reaches them, and how they sign in. */
export function AccountPage() {
  const { t } = useTranslation("profile");
  const { gotoSection } = useSettingsNav();
  const { name, avatar } = useAccountDisplay();
  const [isChoosing, setChoosing] = useState(false);
  const user = useAuthStore(({ userInfo }) => userInfo);
  const region = useSyncExternalStore(subscribeRegion, getRegion);
  // It may have been changed on another computer.
  useEffect(() => {
    useAuthStore
      .getState()
      .refreshUserInfo()
      .catch((error: unknown) => console.info("[account] the profile can't be read now:", error));
  }, []);
  return (
    <SubViewLayout>
      <div className="flex items-center gap-4">
        <AccountAvatar {...avatar} className="size-16 text-page" />
        <Button variant="outline" size="sm" onClick={() => setChoosing(true)}>
          {t("avatar.change")}
        </Button>
        <AvatarDialog
          round
          open={isChoosing}
          title={t("avatar.title")}
          onSave={savePicture}
          onClose={() => setChoosing(false)}
        />
      </div>
      <InfoPanel title={t("account.you")}>
        <SettingsNavigationRow
          label={t("account.editName")}
          value={<bdi>{name}</bdi>}
          onClick={() => gotoSection("account-name")}
        />
      </InfoPanel>
      <InfoPanel title={t("account.signingIn")}>
        <SettingsNavigationRow
          label={t("identifier.phoneTitle")}
          value={formatAccountPhoneNumber(user?.phone_number, { region }) ?? t("account.notSet")}
          onIntent={() => beginAhead("phone")}
          onClick={() => gotoSection("account-identifier", { channel: "phone" })}
        />
        <SettingsNavigationRow
          label={t("identifier.emailTitle")}
          value={user?.email ? maskedEmail(user.email) : t("account.notSet")}
          onIntent={() => beginAhead("email")}
          onClick={() => gotoSection("account-identifier", { channel: "email" })}
        />
        {factsOf(region).socialAccounts === "wechat" && <WechatAccountRow />}
        <SettingsNavigationRow
          label={t("account.passwordManagement.title")}
          onIntent={() => beginAhead("password")}
          onClick={() => gotoSection("password")}
        />
        <SettingsNavigationRow label={t("security.title")} onClick={() => gotoSection("account-security")} />
      </InfoPanel>
      <InfoPanel>
        <SettingsNavigationRow
          label={t("account.deregister.title")}
          onClick={() => gotoSection("account-deregister")}
        />
      </InfoPanel>
    </SubViewLayout>
  );
}
