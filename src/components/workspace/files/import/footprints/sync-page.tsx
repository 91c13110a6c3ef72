import { SquareTerminal } from "lucide-react";
import { useEffect, useMemo, useState } from "react";
import { AGENT_CONTEXT_AGENT_IDS } from "#shared/agent-context.ts";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { Select } from "#src/components/ui/select.tsx";
import { GhostButton, InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { detect, loadDeviceSources, resyncAgent, setConflictPolicy } from "#src/stores/agent-context/footprints.ts";
import { isAvailable, now, useAgentContextImportStore } from "#src/stores/agent-context/state.ts";
import { setAutoBackupEnabled } from "#src/stores/agent-context/switches.ts";
import { openWizard } from "#src/stores/agent-context/wizard.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { importErrorMessageKey } from "#src/utils/agent-context/import-view.ts";
import { AgentRows } from "./agent-rows.tsx";
import { PrivacySection } from "./privacy-section.tsx";
import { RemoteSources } from "./remote-sources.tsx";
import { footprintsProgress, groupDeviceSources, statusOf } from "./source-status.ts";
import { SourceStatusLine } from "./source-status-line.tsx";

/** The footprints of the user's coding agents: what of them is kept on the device, and what isn't. */
export function AgentContextSyncPage() {
  const { t } = useTranslation("content");
  const autoBackup = useAgentContextImportStore((state) => state.autoBackup);
  const settings = useAgentContextImportStore((state) => state.syncSettings);
  const sources = useAgentContextImportStore(({ deviceSources }) => deviceSources?.sources);
  const { remote, legacy } = useMemo(() => groupDeviceSources(sources ?? [], autoBackup), [sources, autoBackup]);
  useEffect(() => {
    void detect();
    void loadDeviceSources();
  }, []);
  if (!isAvailable())
    return <EmptyState className="flex-1" icon={SquareTerminal} title={t("contextImport.footprints.unavailable")} />;
  const isWaiting = !autoBackup || !settings;
  return (
    <div className="min-h-0 flex-1 overflow-y-auto">
      <div className="mx-auto flex w-full max-w-155 flex-col gap-7 px-8 py-10">
        <header className="flex flex-col gap-1.5">
          <h2 className="text-page font-semibold">{t("contextImport.footprints.title")}</h2>
          <p className="text-small text-secondary">{t("contextImport.footprints.intro")}</p>
        </header>
        {isWaiting ? (
          <SkeletonText lines={6} />
        ) : (
          <>
            <InfoPanel>
              <ProfileSettingRow
                label={t("contextImport.footprints.backup")}
                description={t("contextImport.footprints.backupNote")}
                control={
                  <Switch
                    checked={autoBackup.enabled}
                    ariaLabel={t("contextImport.footprints.backup")}
                    onCheckedChange={(enabled) => void setAutoBackupEnabled(enabled)}
                  />
                }
              />
              <RoundProgress />
              <ProfileSettingRow
                label={t("contextImport.footprints.policy.label")}
                control={
                  <Select
                    className="w-60"
                    ariaLabel={t("contextImport.footprints.policy.label")}
                    value={settings.conflictPolicy}
                    options={(["overwrite", "keep_both"] as const).map((value) => ({
                      value,
                      label: t(`contextImport.footprints.policy.${value}`),
                    }))}
                    onChange={(policy) => void setConflictPolicy(policy)}
                  />
                }
              />
            </InfoPanel>
            <InfoPanel title={t("contextImport.footprints.agents")}>
              <AgentRows />
              <div className="flex flex-wrap justify-end gap-2 border-t border-line py-3">
                <DetectButton />
                <ResyncButton />
                <GhostButton onClick={() => openWizard()}>{t("contextImport.footprints.import")}</GhostButton>
              </div>
            </InfoPanel>
            <InfoPanel title={t("contextImport.footprints.privacy.title")}>
              <PrivacySection />
            </InfoPanel>
            <RemoteSources remote={remote} legacy={legacy} />
          </>
        )}
      </div>
    </div>
  );
}

/** One line for all agents that are being backed up. */
function RoundProgress() {
  const state = useAgentContextImportStore();
  const deviceSn = useConnectionStore(({ result }) => result?.deviceSn ?? null);
  const progress = footprintsProgress(AGENT_CONTEXT_AGENT_IDS.map((agent) => statusOf(state, agent, deviceSn)));
  if (!progress) return null;
  return (
    <div className="py-2.5 text-footnote text-secondary">
      <SourceStatusLine status={progress} onRetry={() => {}} />
    </div>
  );
}

/** The device compares everything anew with what is on this computer. */
function ResyncButton() {
  const { t } = useTranslation("content");
  const isOn = useAgentContextImportStore((state) => state.autoBackup?.enabled);
  const connected = useAgentContextImportStore((state) => state.syncSettings?.connected);
  const isReachable = useConnectionStore(({ result }) => result !== null);
  const [isBusy, setBusy] = useState(false);
  const agents = isOn ? AGENT_CONTEXT_AGENT_IDS.filter((agent) => connected?.[agent]) : [];
  const resync = async () => {
    setBusy(true);
    const outcomes = await Promise.all(agents.map(resyncAgent));
    setBusy(false);
    const refused = outcomes.find((outcome) => !outcome.ok);
    if (refused && !refused.ok) notify.error(t(importErrorMessageKey(refused.code)));
  };
  return (
    <GhostButton disabled={isBusy || !isReachable || !agents.length} onClick={() => void resync()}>
      {t("contextImport.footprints.resync")}
    </GhostButton>
  );
}

function DetectButton() {
  const { t } = useTranslation("content");
  const [isBusy, setBusy] = useState(false);
  const look = async () => {
    const known = new Set(now().detection?.agents.flatMap(({ agent, detected }) => (detected ? [agent] : [])));
    setBusy(true);
    await detect();
    setBusy(false);
    const { detection, syncSettings } = now();
    const isNew = (one: NonNullable<typeof detection>["agents"][number]) =>
      one.detected && !known.has(one.agent) && !syncSettings?.connected[one.agent];
    const count = detection?.agents.filter(isNew).length ?? 0;
    notify.info(
      count ? t("contextImport.footprints.detectFound", { count }) : t("contextImport.footprints.detectNone"),
    );
  };
  return (
    <GhostButton disabled={isBusy} onClick={() => void look()}>
      {t("contextImport.footprints.detect")}
    </GhostButton>
  );
}
