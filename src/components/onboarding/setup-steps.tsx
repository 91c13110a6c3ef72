import { useTranslation } from "#src/i18n/onboarding.ts";

/** What to do at the device and with the phone, before it appears here. */
export function SetupSteps() {
  const { t } = useTranslation("onboarding");
  return (
    <ol className="mt-3 grid list-decimal gap-1 pl-5 text-small text-secondary marker:text-tertiary">
      <li>{t("desktopSetup.steps.power")}</li>
      <li>{t("desktopSetup.steps.app")}</li>
    </ol>
  );
}
