import { useState } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { GhostButton, InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { deviceNameOf } from "#src/components/workspace/layout/gate/device-name.ts";
import { useTranslation } from "#src/i18n/computer.ts";
import { t } from "#src/i18n/connections.ts";
import { selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import {
  authorizePCDirectory,
  authorizePCUI,
  enablePCNode,
  selectPCDirectory,
  revokePCDirectory,
  revokePCUI,
  takeOverPCNode,
  useBrowserHostStore,
} from "#src/stores/pc-node/index.ts";

/** What the device's agents may do on this computer. Rights themselves are given in the host's own windows. */
export function ThisComputerPage() {
  const status = useBrowserHostStore(({ pcFileStatus }) => pcFileStatus);
  const [isBusy, setBusy] = useState(false);
  if (!status) return <SkeletonText className="pt-3" lines={4} />;
  const during = (work: () => Promise<void>) => () => {
    setBusy(true);
    void work()
      .catch((cause: unknown) => notify.error(t("connections:atHome.trouble.step"), { cause }))
      .finally(() => setBusy(false));
  };
  return (
    <SubViewLayout>
      <div className="flex flex-col gap-7">
        <InfoPanel>
          <Reachable
            isEnabled={status.host_enabled}
            isBusy={isBusy}
            onChange={(on) => during(() => enablePCNode(on))()}
          />
        </InfoPanel>
        <Browser />
        <Files isBusy={isBusy} during={during} />
        <Scripts />
        <Programs isBusy={isBusy} during={during} />
      </div>
    </SubViewLayout>
  );
}

type ReachableProps = { isEnabled: boolean; isBusy: boolean; onChange: (enabled: boolean) => void };

function Reachable({ isEnabled, isBusy, onChange }: ReachableProps) {
  const { t } = useTranslation("computer");
  const { connected, replaced } = useBrowserHostStore();
  // A device without power says no word about it.
  const isThere = useConnectionStore(selectIsConnected);
  const device = deviceNameOf(useConnectionStore(({ targetSn }) => targetSn));
  const state = !isEnabled ? "off" : replaced ? "replaced" : connected && isThere ? "connected" : "connecting";
  return (
    <ProfileSettingRow
      label={t("settings.switch")}
      status={t(`settings.${state}`, { device })}
      statusTone={state === "connected" ? "success" : "muted"}
      statusRole="status"
      control={
        <>
          {state === "replaced" && <GhostButton onClick={takeOverPCNode}>{t("settings.takeOver")}</GhostButton>}
          <Switch ariaLabel={t("settings.switch")} checked={isEnabled} disabled={isBusy} onCheckedChange={onChange} />
        </>
      }
    />
  );
}

/** Says that nothing else counts while no agent can reach this computer. */
function useWhileOff(): string | undefined {
  const { t } = useTranslation("computer");
  const isOff = useBrowserHostStore(({ pcFileStatus }) => pcFileStatus?.host_enabled === false);
  return isOff ? t("settings.whileOff", { switch: t("settings.switch") }) : undefined;
}

function Browser() {
  const { t } = useTranslation("computer");
  return (
    <InfoPanel title={t("settings.browser")}>
      <ProfileSettingRow label={t("settings.browserNote")} status={useWhileOff()} />
    </InfoPanel>
  );
}

type FilesProps = { isBusy: boolean; during: (work: () => Promise<void>) => () => void };

function Files({ isBusy, during }: FilesProps) {
  const { t } = useTranslation("computer");
  const status = useBrowserHostStore(({ pcFileStatus }) => pcFileStatus);
  const { authorized, authorization_scope: scope, root_name: name } = status ?? {};
  const what = !authorized ? "nothing" : scope === "directory" ? "folder" : "everything";
  const whileOff = useWhileOff();
  return (
    <InfoPanel title={t("settings.files")}>
      <ProfileSettingRow
        label={t(`settings.${what}`, { name })}
        status={authorized && whileOff}
        control={
          <>
            {authorized && (
              <GhostButton disabled={isBusy} onClick={during(revokePCDirectory)}>
                {t("settings.revoke")}
              </GhostButton>
            )}
            {/* It would let agents reach this computer, too, with all that they may do here. */}
            {!whileOff && (
              <GhostButton
                disabled={isBusy}
                onClick={during(scope === "directory" ? selectPCDirectory : authorizePCDirectory)}
              >
                {t(authorized ? "settings.change" : "settings.choose")}
              </GhostButton>
            )}
          </>
        }
      />
    </InfoPanel>
  );
}

function Scripts() {
  const { t } = useTranslation("computer");
  const canRun = useBrowserHostStore(({ taskCapabilities }) => taskCapabilities.includes("pc.ps.shell"));
  return (
    <InfoPanel title={t("settings.scripts")}>
      <ProfileSettingRow label={t(canRun ? "settings.scriptsNote" : "settings.scriptsOff")} status={useWhileOff()} />
    </InfoPanel>
  );
}

function Programs({ isBusy, during }: FilesProps) {
  const { t } = useTranslation("computer");
  const status = useBrowserHostStore(({ pcUIStatus }) => pcUIStatus);
  const whileOff = useWhileOff();
  if (!status) return null;
  const { available, authorized, permission } = status;
  const why = permission === "granted" || (permission === "unknown" && available) ? undefined : permission;
  return (
    <InfoPanel title={t("settings.programs")}>
      <ProfileSettingRow
        label={t(authorized ? "settings.programsOn" : "settings.programsOff")}
        status={why ? t(`settings.${why}`) : authorized && whileOff}
        control={
          (authorized || !whileOff) && (
            <GhostButton
              disabled={isBusy || !(authorized || available)}
              onClick={during(authorized ? revokePCUI : authorizePCUI)}
            >
              {t(authorized ? "settings.turnOff" : "settings.turnOn")}
            </GhostButton>
          )
        }
      />
    </InfoPanel>
  );
}
