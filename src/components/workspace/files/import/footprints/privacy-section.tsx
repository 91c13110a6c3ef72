import { X } from "lucide-react";
import { useState } from "react";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { GhostButton, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { purgeSynced, setExcludedProjects } from "#src/stores/agent-context/footprints.ts";
import { host, useAgentContextImportStore } from "#src/stores/agent-context/state.ts";

const NONE: readonly string[] = [];

/** What never leaves this computer, and how to take back what has. */
export function PrivacySection() {
  const { t } = useTranslation("content");
  const confirm = useConfirm();
  const excluded = useAgentContextImportStore(({ syncSettings }) => syncSettings?.excludedProjects ?? NONE);
  const removals = useAgentContextImportStore(({ syncSettings }) => syncSettings?.removals);
  const purging = useAgentContextImportStore((state) => state.purging);
  const [isAdding, setAdding] = useState(false);
  const isPending = (path: string) => removals?.some(({ projects }) => projects.includes(path));

  const save = async (paths: readonly string[]) => {
    const { ok, refused } = { refused: undefined, ...(await setExcludedProjects(paths)) };
    if (!ok) notify.error(t("contextImport.footprints.privacy.saveFailed"));
    else if (refused) notify.warning(t("contextImport.footprints.privacy.refused"));
  };
  const add = async () => {
    setAdding(true);
    try {
      const path = await host()?.browseExcludedProject?.(t("contextImport.footprints.privacy.choose"));
      if (!path || excluded.includes(path)) return;
      const isSure = await confirm({
        title: t("contextImport.footprints.privacy.excludeConfirmTitle"),
        description: t("contextImport.footprints.privacy.excludeConfirmBody", { path }),
        confirmLabel: t("contextImport.footprints.privacy.excludeConfirm"),
        tone: "destructive",
      });
      if (isSure) await save([...excluded, path]);
    } catch {
      notify.error(t("contextImport.footprints.privacy.saveFailed"));
    } finally {
      setAdding(false);
    }
  };
  const purge = async () => {
    const isSure = await confirm({
      title: t("contextImport.footprints.privacy.purgeConfirmTitle"),
      description: t("contextImport.footprints.privacy.purgeConfirmBody"),
      confirmLabel: t("contextImport.footprints.privacy.purgeConfirm"),
      tone: "destructive",
    });
    if (!isSure) return;
    const outcome = await purgeSynced();
    if (outcome.ok) notify.success(t("contextImport.footprints.privacy.purgeDone"));
    else if (outcome.code === "NOT_CONNECTED") notify.error(t("contextImport.error.notConnected"));
    else notify.error(t("contextImport.footprints.privacy.purgeFailed"));
  };

  return (
    <>
      <ProfileSettingRow
        label={t("contextImport.footprints.privacy.excluded")}
        description={excluded.length === 0 && t("contextImport.footprints.privacy.none")}
        control={
          <GhostButton disabled={isAdding} onClick={() => void add()}>
            {t("contextImport.footprints.privacy.add")}
          </GhostButton>
        }
      />
      {excluded.length > 0 && (
        <ul className="border-b border-line py-1">
          {excluded.map((path) => (
            <li key={path} className="flex min-h-10 items-center gap-3 text-footnote">
              <span className="min-w-0 flex-1">
                <span dir="auto" className="block wrap-anywhere text-secondary">
                  {path}
                </span>
                {isPending(path) && (
                  <span className="block text-warning">{t("contextImport.footprints.privacy.pending")}</span>
                )}
              </span>
              <IconTooltipButton
                label={t("contextImport.footprints.privacy.remove", { path })}
                className="grid size-7 shrink-0 cursor-pointer place-items-center rounded-chip text-rest hover:bg-fill hover:text-primary"
                onClick={() => void save(excluded.filter((other) => other !== path))}
              >
                <X size={14} strokeWidth={1.75} aria-hidden />
              </IconTooltipButton>
            </li>
          ))}
        </ul>
      )}
      <ProfileSettingRow
        label={t("contextImport.footprints.privacy.purge")}
        description={t("contextImport.footprints.privacy.purgeNote")}
        control={
          <GhostButton disabled={purging} onClick={() => void purge()}>
            {t("contextImport.footprints.privacy.purgeConfirm")}
          </GhostButton>
        }
      />
    </>
  );
}
