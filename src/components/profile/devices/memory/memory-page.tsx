import { Lock } from "lucide-react";
import { useEffect, useState } from "react";
import { InfoPanel, ProfileSettingRow, SettingsNavigationRow } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { useTranslation } from "#src/i18n/memory.ts";
import { usePortableMemoryStore } from "#src/stores/portable-memory/index.ts";
import { useSettingsNav } from "../../settings/use-settings-nav.ts";
import { Half } from "./half.tsx";
import { WrittenLines } from "./written-lines.tsx";

/** What this computer writes down of what its user does, and whether it may. */
export function MemoryPage() {
  const { t } = useTranslation("memory");
  const { snapshot, ensureInit, setEnabled, setPrivacy } = usePortableMemoryStore();
  const { gotoSection } = useSettingsNav();
  const [hasFailed, setFailed] = useState(false);
  useEffect(ensureInit, [ensureInit]);
  if (!snapshot) return <SkeletonText lines={4} />;
  const { accountId, enabled, privacy, degradationReason, todayEventCount } = snapshot;
  const after = async (done: Promise<boolean>) => setFailed(!(await done));
  return (
    <SubViewLayout>
      <InfoPanel>
        <ProfileSettingRow
          label={t("master.title")}
          description={t("master.text")}
          status={hasFailed ? t("master.failed") : degradationReason && t(`trouble.${degradationReason}`)}
          statusTone="error"
          statusRole="alert"
          control={
            <Switch
              ariaLabel={t("master.title")}
              checked={enabled}
              disabled={accountId === undefined}
              onCheckedChange={(wanted) => accountId !== undefined && void after(setEnabled(wanted, accountId))}
            />
          }
        />
        {enabled && (
          <ProfileSettingRow
            label={t("pause.title")}
            description={privacy ? t("pause.paused") : t("pause.text")}
            actionLabel={privacy ? t("pause.goOn") : t("pause.pause")}
            onAction={() => void after(setPrivacy(!privacy))}
          />
        )}
        {accountId !== undefined && (
          <SettingsNavigationRow
            label={t("history.open")}
            value={todayEventCount > 0 && t("history.notesToday", { count: todayEventCount })}
            onClick={() => gotoSection("memory-history")}
          />
        )}
      </InfoPanel>
      {enabled && (
        <div className="-mx-4 grid rounded-card border border-line-strong md:grid-cols-2">
          <WrittenLines snapshot={snapshot} onChanged={(done) => void after(done)} />
          <NeverWritten />
        </div>
      )}
    </SubViewLayout>
  );
}

function NeverWritten() {
  const { t } = useTranslation("memory");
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
    </Half>
  );
}
