import { useState } from "react";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { GhostButton, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/obsidian.ts";
import { openPublicFolder, readPublicFolder } from "#src/services/devices/public-folder.ts";
import { changeFailureText, type LocalServerClient } from "#src/services/local-server/index.ts";
import { settledIf } from "#src/services/local-server/settled.ts";
import { isPublicFolderReady } from "#src/stores/obsidian.ts";

export const usePublicFolder = (client: LocalServerClient) =>
  useLoaded(`public folder of ${client.deviceSn}`, () => readPublicFolder(client));

/** Whether programs that aren't at home reach the device's files, too. */
export function PublicAccess({ client }: { client: LocalServerClient }) {
  const { t } = useTranslation("obsidian");
  const confirm = useConfirm();
  const { value: folder, hasFailed, refresh } = usePublicFolder(client);
  const [wanted, setWanted] = useState<boolean>();
  const [isRepairing, setRepairing] = useState(false);
  const [isBroken, setBroken] = useState(false);
  if (folder === undefined && !hasFailed) return undefined;
  if (!folder)
    return (
      <ProfileSettingRow label={t("public.on")} description={t(hasFailed ? "public.unknown" : "public.missing")} />
    );
  const change = async (next: boolean) => {
    setWanted(next);
    setBroken(false);
    const isSo = async () => ((await client.getTunnelState()).enabled === true) === next;
    try {
      await settledIf(() => (next ? openPublicFolder(client) : client.setTunnelState(false)), isSo);
    } catch (error) {
      notify.error(changeFailureText(error, t("public.failed")));
    }
    await refresh();
    setWanted(undefined);
  };
  const repair = async () => {
    const isSure = await confirm({
      title: t("public.repairTitle"),
      description: t("public.repairText"),
      confirmLabel: t("public.repair"),
      cancelLabel: t("public.leave"),
    });
    if (!isSure) return;
    setRepairing(true);
    const isReady = await openPublicFolder(client, true)
      .then((address) => isPublicFolderReady(client, address))
      .catch(() => false);
    setBroken(!isReady);
    if (isReady) notify.success(t("public.repaired"));
    await refresh();
    setRepairing(false);
  };
  const { isOn, isRunning, address } = folder;
  const isBusy = wanted !== undefined || isRepairing;
  const trouble = isOn && !isBusy && (isBroken || !isRunning || !address) && t("public.broken");
  return (
    <ProfileSettingRow
      label={t("public.on")}
      description={isOn && address ? <span className="select-text">{address}</span> : t("public.text")}
      status={trouble}
      statusTone="error"
      statusRole="alert"
      control={
        <>
          {isOn && (
            <GhostButton disabled={isBusy} onClick={() => void repair()}>
              {t("public.repair")}
            </GhostButton>
          )}
          <Switch
            ariaLabel={t("public.on")}
            checked={wanted ?? isOn}
            disabled={isBusy}
            onCheckedChange={(next) => void change(next)}
          />
        </>
      }
    />
  );
}
