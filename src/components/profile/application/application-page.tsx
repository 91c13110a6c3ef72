import { useEffect, useState } from "react";
import { isWhole } from "#shared/languages.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { Select } from "#src/components/ui/select.tsx";
import { InfoPanel, ProfileSettingRow, SettingsNavigationRow } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import {
  hasAgentOffice,
  setAgentOfficeEnabled,
  useAgentOfficeEnabled,
} from "#src/components/workspace/community/agent-office/preferences.ts";
import { useDesktopUpdateSnapshot } from "#src/components/workspace/layout/account/desktop-update.ts";
import { changeLanguage, useTranslation } from "#src/i18n/profile.ts";
import { type LanguagePreference, languages, storedLanguage } from "#src/i18n/languages.ts";
import { desktop, isDetachedChat } from "#src/utils/desktop.ts";
import { hasNotificationCentre } from "#src/utils/notification-centre.ts";
import { useTheme } from "#src/utils/theme/theme-provider.tsx";
import { useSettingsNav } from "../settings/use-settings-nav.ts";
import { AppearanceOption } from "./appearance.tsx";
import { resetApplication } from "./reset-application.ts";

/** Looks, language, and what else belongs to the application on this computer. */
export function ApplicationPage() {
  const { t } = useTranslation("profile");
  const { theme, setTheme } = useTheme();
  const { gotoSection } = useSettingsNav();
  const reset = useReset();
  const isOfficeEnabled = useAgentOfficeEnabled();
  // Such a window goes with the sign-out, before everything is forgotten.
  const canReset = !isDetachedChat();
  const isBuiltHere = useDesktopUpdateSnapshot().app.phase === "unsupported" && desktop() !== undefined;
  return (
    <SubViewLayout>
      <InfoPanel title={t("appSettings.look")}>
        <ProfileSettingRow
          label={t("appSettings.theme")}
          control={
            <div role="group" aria-label={t("appSettings.theme")} className="-mr-1 flex min-w-0 justify-end gap-2">
              {(["light", "dark", "system"] as const).map((value) => (
                <AppearanceOption
                  key={value}
                  value={value}
                  label={t(`appSettings.themes.${value}`)}
                  selected={value === theme}
                  onSelect={setTheme}
                />
              ))}
            </div>
          }
        />
        <ProfileSettingRow label={t("appSettings.language")} control={<LanguageSelect />} />
      </InfoPanel>
      <InfoPanel title={t("appSettings.more")}>
        {hasAgentOffice() && (
          <ProfileSettingRow
            label={t("appSettings.office.label")}
            description={t("appSettings.office.description")}
            control={
              <Switch
                ariaLabel={t("appSettings.office.label")}
                checked={isOfficeEnabled}
                onCheckedChange={setAgentOfficeEnabled}
              />
            }
          />
        )}
        {hasNotificationCentre() && (
          <SettingsNavigationRow
            label={t("notifications.settingsTitle")}
            onClick={() => gotoSection("notification-settings")}
          />
        )}
        <SettingsNavigationRow label={t("shortcuts.title")} onClick={() => gotoSection("shortcuts")} />
        <SettingsNavigationRow label={t("featureIntro.title")} onClick={() => gotoSection("feature-intro")} />
        {isBuiltHere && (
          <ProfileSettingRow label={t("appSettings.updates.label")} description={t("appSettings.updates.built")} />
        )}
        {canReset && (
          <ProfileSettingRow
            label={t("appSettings.reset.label")}
            description={t("appSettings.reset.description")}
            actionLabel={t("appSettings.reset.action")}
            onAction={() => void reset()}
          />
        )}
      </InfoPanel>
    </SubViewLayout>
  );
}

const scripts: Record<string, string> = { "zh-CN": "zh-Hans", "zh-TW": "zh-Hant" };
function ownName(language: string): string {
  const tag = scripts[language] ?? language;
  const name = new Intl.DisplayNames([tag], { type: "language" }).of(tag) ?? language;
  return name.charAt(0).toLocaleUpperCase(tag) + name.slice(1);
}

function LanguageSelect() {
  const { t } = useTranslation("profile");
  const [preference, setPreference] = useState(storedLanguage.get);
  useEffect(() => storedLanguage.follow(() => setPreference(storedLanguage.get())), []);
  const choose = async (wanted: LanguagePreference) => {
    setPreference(wanted);
    try {
      await changeLanguage(wanted);
    } catch {
      setPreference(storedLanguage.get());
      notify.error(t("appSettings.languageFailed"));
    }
  };
  const offered = languages.filter((language) => isWhole(language) || language === preference);
  return (
    <Select<LanguagePreference>
      ariaLabel={t("appSettings.language")}
      className="w-44"
      value={preference}
      options={[
        { value: "system", label: t("appSettings.likeSystem") },
        ...offered.map((value) => ({ value, label: ownName(value) })),
      ]}
      onChange={(wanted) => void choose(wanted)}
    />
  );
}

function useReset() {
  const { t } = useTranslation("profile");
  const confirm = useConfirm();
  return async () => {
    const isSure = await confirm({
      title: t("appSettings.reset.title"),
      description: t("appSettings.reset.text"),
      confirmLabel: t("appSettings.reset.action"),
      cancelLabel: t("appSettings.reset.cancel"),
      tone: "destructive",
    });
    if (isSure) await resetApplication();
  };
}
