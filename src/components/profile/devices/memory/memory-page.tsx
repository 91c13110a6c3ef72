import { useState } from "react";
import { useShallow } from "zustand/react/shallow";
import { Keycaps } from "#src/components/profile/shortcuts/keycaps.tsx";
import { GhostButton, InfoPanel, ProfileSettingRow, SettingsNavigationRow } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/memory.ts";
import { bindingOf, deviceBindingName, tellingDeviceName } from "#src/services/devices/index.ts";
import { usePortableMemoryStore } from "#src/stores/portable-memory/index.ts";
import { readActivityPage, todayText } from "#src/stores/portable-memory/read-pages.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { useSettingsNav } from "../../settings/use-settings-nav.ts";
import { DeviceCopy } from "./copy/device-copy.tsx";
import { DeviceMemoryIntro } from "./enable/device-memory-intro.tsx";
import { DeviceMemorySetupDialog } from "./enable/device-memory-setup-dialog.tsx";
import { asksForRights, PermissionRows } from "./enable/permission-rows.tsx";
import { type DeviceMemoryEnable, useDeviceMemoryEnable } from "./enable/use-device-memory-enable.ts";
import { useFollowedDay } from "./history/use-followed-day.ts";
import { NeverWritten } from "./never-written.tsx";
import { ToolServer } from "./tool-server.tsx";
import { WrittenLines } from "./written-lines.tsx";

/** What this computer writes down of what its user does, and whether it may. */
export function MemoryPage() {
  const memory = useDeviceMemoryEnable();
  const { snapshot, isCurrent, isStarting, enabled, onCheckedChange } = memory;
  if (!snapshot) return <SkeletonText lines={4} />;
  if (enabled) return <MemorySettings memory={memory} snapshot={snapshot} />;
  return (
    <SubViewLayout>
      <DeviceMemoryIntro disabled={!isCurrent} busy={isStarting} onEnable={() => void onCheckedChange(true)} />
      <DeviceMemorySetupDialog memory={memory} />
      {isCurrent && (
        <InfoPanel>
          <HistoryRow snapshot={snapshot} />
        </InfoPanel>
      )}
    </SubViewLayout>
  );
}

type Snapshot = NonNullable<DeviceMemoryEnable["snapshot"]>;
type SettingsProps = { memory: DeviceMemoryEnable; snapshot: Snapshot };

function MemorySettings({ memory, snapshot }: SettingsProps) {
  const { t } = useTranslation("memory");
  const setPrivacy = usePortableMemoryStore((state) => state.setPrivacy);
  const { gotoSection } = useSettingsNav();
  const {
    value: hotkeys,
    hasFailed: areKeysUnknown,
    retry: readKeys,
  } = useLoaded("hotkeys of the memory", async () => desktop()?.portableMemory?.getHotkeys?.());
  const [hasFailed, setFailed] = useState(false);
  const after = async (done: Promise<boolean>) => setFailed(!(await done));
  const { privacy, degradationReason, endsWithWindow } = snapshot;
  const device = useBackupDevice(snapshot);
  const keys = (which: "pause" | "explicit") =>
    hotkeys ? (
      <Keycaps binding={hotkeys[which]} unassigned={t("keep.unassigned")} />
    ) : (
      areKeysUnknown && <GhostButton onClick={readKeys}>{t("keep.readAgain")}</GhostButton>
    );
  const trouble = hasFailed ? t("master.failed") : degradationReason && t(`trouble.${degradationReason}`);
  return (
    <SubViewLayout>
      <InfoPanel>
        <ProfileSettingRow
          label={t("master.title")}
          description={device ? t("master.textDevice", { device }) : t("master.text")}
          status={trouble ?? (endsWithWindow && t("master.endsWithWindow"))}
          statusTone={trouble ? "error" : "muted"}
          statusRole={trouble && "alert"}
          control={
            <Switch
              ariaLabel={t("master.title")}
              checked
              onCheckedChange={(wanted) => void memory.onCheckedChange(wanted)}
            />
          }
        />
        <ProfileSettingRow
          label={t("pause.title")}
          description={privacy ? t("pause.paused") : t("pause.text")}
          control={
            <>
              {keys("pause")}
              <GhostButton onClick={() => void after(setPrivacy(!privacy))}>
                {privacy ? t("pause.goOn") : t("pause.pause")}
              </GhostButton>
            </>
          }
        />
        <ProfileSettingRow
          label={t("keep.title")}
          description={t("keep.text")}
          control={
            <>
              {keys("explicit")}
              <GhostButton onClick={() => gotoSection("shortcuts", { componentId: "pm-explicit-capture" })}>
                {t("keep.change")}
              </GhostButton>
            </>
          }
        />
        <HistoryRow snapshot={snapshot} />
      </InfoPanel>
      {asksForRights(snapshot) && (
        <InfoPanel>
          <PermissionRows snapshot={snapshot} />
        </InfoPanel>
      )}
      <div className="-mx-4 grid grid-cols-1 rounded-card border border-line-strong md:grid-cols-2">
        <WrittenLines snapshot={snapshot} onChanged={(done) => void after(done)} />
        <NeverWritten />
      </div>
      <ToolServer />
      {device && <DeviceCopy snapshot={snapshot} device={device} onChanged={(done) => void after(done)} />}
    </SubViewLayout>
  );
}

/** How the device that gets the copies is called. */
const useBackupDevice = ({ backupTargetSn }: Snapshot) =>
  useRelayStore(
    useShallow(({ devices }) => {
      const binding = backupTargetSn === undefined ? undefined : bindingOf(devices, backupTargetSn);
      return binding && (deviceBindingName(binding) ?? backupTargetSn);
    }),
  );

/** How the devices are called from which something still has to be deleted. */
const useOwingDevices = ({ deletionsOwed = [] }: Snapshot) =>
  useRelayStore(
    useShallow(({ devices }) =>
      deletionsOwed.flatMap((sn) => {
        const binding = bindingOf(devices, sn);
        return binding ? [tellingDeviceName(binding, devices)] : [];
      }),
    ),
  );

function HistoryRow({ snapshot }: { snapshot: Snapshot }) {
  const { t } = useTranslation("memory");
  const { gotoSection } = useSettingsNav();
  const owing = useOwingDevices(snapshot);
  const { accountId, todayEventCount } = snapshot;
  const today = todayText();
  // As many as the day itself shows: what was noted in several pieces is one note there.
  const { value: notes = 0, refresh } = useLoaded(
    `how many notes ${accountId} has of ${today}`,
    async () => (await readActivityPage(today, undefined, undefined, 1)).total,
  );
  useFollowedDay(todayEventCount, () => void refresh());
  return (
    <>
      <SettingsNavigationRow
        label={t("history.open")}
        value={todayEventCount > 0 && notes > 0 && t("history.notesToday", { count: notes })}
        onClick={() => gotoSection("memory-history")}
      />
      {owing.map((device) => (
        <ProfileSettingRow
          key={device}
          label={t("copy.deleting.title", { device })}
          description={t("copy.deleting.text", { device })}
        />
      ))}
    </>
  );
}
