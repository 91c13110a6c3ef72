import { InfoPanel, SettingsNavigationRow } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { useTranslation } from "#src/i18n/profile.ts";
import { useSettingsNav } from "../settings/use-settings-nav.ts";
import { useRecoveryEmail, recoveryEmailRowValue } from "./recovery-email-page.tsx";
import { SignedInDevices } from "./sign-ins/login-devices-page.tsx";
import { useMfaStatus } from "./second-factor/two-factor-page.tsx";

/** What guards the account beside its password. */
export function SecurityCenterPage() {
  const { t } = useTranslation("profile");
  const { gotoSection } = useSettingsNav();
  const mfa = useMfaStatus().value;
  const recovery = recoveryEmailRowValue(useRecoveryEmail().value);
  return (
    <SubViewLayout>
      <SignedInDevices title={t("security.loginDevices")} />
      <InfoPanel>
        <SettingsNavigationRow label={t("security.loginHistory")} onClick={() => gotoSection("login-history")} />
        {mfa !== "unsupported" && (
          <SettingsNavigationRow
            label={t("twoFactor.title")}
            value={mfa && t(mfa.totp_bound ? "twoFactor.on" : "twoFactor.off")}
            onClick={() => gotoSection("two-factor")}
          />
        )}
        <SettingsNavigationRow
          label={t("recoveryEmail.title")}
          value={recovery}
          onClick={() => gotoSection("recovery-email")}
        />
      </InfoPanel>
    </SubViewLayout>
  );
}
