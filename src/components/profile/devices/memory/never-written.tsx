import { AppWindow, Lock, Type } from "lucide-react";
import { useEffect } from "react";
import type { ExclusionsView } from "#shared/bridge/memory-calls.ts";
import { ProfileSettingRow, SettingsNavigationRow } from "#src/components/ui/settings/rows.tsx";
import { uiLocale, useTranslation } from "#src/i18n/memory.ts";
import { wantAppLook } from "#src/stores/portable-memory/app-looks.ts";
import { useSettingsNav } from "../../settings/use-settings-nav.ts";
import { useExclusions } from "./exclusions/use-exclusions.ts";
import { Half } from "./half.tsx";
import { useAppNames } from "./use-app-names.ts";

const MOST_NAMED = 2;

/** What nobody can switch on, and what the user has left out. */
export function NeverWritten() {
  const { t } = useTranslation("memory");
  const { gotoSection } = useSettingsNav();
  const { lists } = useExclusions();
  const shownName = useAppNames();
  const firstNames = lists?.processes.slice(0, MOST_NAMED).join("\n") ?? "";
  useEffect(() => firstNames.split("\n").forEach(wantAppLook), [firstNames]);
  const named = (all: readonly string[], type: "conjunction" | "disjunction") => {
    const more = all.length - MOST_NAMED;
    const names = more > 0 ? [...all.slice(0, MOST_NAMED), t("never.more", { count: more })] : all;
    return new Intl.ListFormat(uiLocale(), { type }).format(names);
  };
  const { processes, titleTerms, processesEnabled, titleTermsEnabled } = lists ?? ({} as Partial<ExclusionsView>);
  return (
    <Half title={t("never.title")}>
      {(["passwords", "privateWindows", "lockedScreen"] as const).map((what) => (
        <ProfileSettingRow
          key={what}
          compact
          label={
            <span className="flex items-center gap-2">
              <Lock aria-hidden className="size-3.5 shrink-0 text-rest" />
              {t(`never.${what}`)}
            </span>
          }
        />
      ))}
      <SettingsNavigationRow
        compact
        icon={<AppWindow aria-hidden className="size-3.5" />}
        label={processes?.length ? named(processes.map(shownName), "conjunction") : t("never.apps")}
        value={processes?.length && !processesEnabled ? t("never.off") : undefined}
        onClick={() => gotoSection("memory-apps")}
      />
      <SettingsNavigationRow
        compact
        icon={<Type aria-hidden className="size-3.5" />}
        label={
          titleTerms?.length
            ? t("never.titlesWith", {
                words: named(
                  titleTerms.map((word) => t("quoted", { text: word })),
                  "disjunction",
                ),
              })
            : t("never.titles")
        }
        value={titleTerms?.length && !titleTermsEnabled ? t("never.off") : undefined}
        onClick={() => gotoSection("memory-titles")}
      />
    </Half>
  );
}
