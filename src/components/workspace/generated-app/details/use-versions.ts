import { useEffect, useEffectEvent, useState } from "react";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/apps.ts";
import { beginAppRestore, switchAppVersion, type SwitchOutcome } from "#src/services/apps/beside/switch-version.ts";
import {
  type AppVersion,
  type AppVersions,
  fetchAppVersions,
  isUnsupportedVersionEndpoint,
} from "#src/services/apps/beside/versions.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { titleOf } from "#src/stores/device-apps/index.ts";
import {
  attachAppRestore,
  followAppRestore,
  isRestoreTerminal,
  useAppRestore,
} from "#src/stores/device-apps/restores.ts";
import { momentText } from "#src/utils/moment-text.ts";
import { useAnswer } from "./use-answer.ts";
import { versionTimeInText } from "./version-bar.tsx";

const numberOf = ({ version_number }: AppVersion) => String(version_number ?? "");

function tellSwitch(outcome: SwitchOutcome, name: string, time: string): void {
  switch (outcome.kind) {
    case "done":
      return void notify.success(t("apps:versions.switchDone", { name, time }));
    case "already":
      return void notify.success(t("apps:versions.switchAlreadyDone", { name }));
    case "dataKept":
      return void notify.success(t("apps:versions.switchDoneDataKept", { name, time }));
    case "unfinished":
      return void notify.error(t("apps:versions.switchUnfinished", { name }));
    case "unknown":
      return void notify.error(t("apps:versions.switchUnknown", { name }));
    case "pruned":
      return void notify.error(t("apps:versions.switchPruned"));
    case "stale":
      return void notify.error(t("apps:versions.switchStale", { name }));
    case "unsupported":
      return void notify.error(t("apps:versions.switchUnsupported"));
    case "other":
      return void notify.error(t("apps:versions.switchOther", { name, number: numberOf(outcome.running) }));
    default:
      return void notify.error(t("apps:versions.switchFailed", { message: outcome.reason }));
  }
}

/** The versions of an app, and the ways back to them. */
export function useAppVersions(client: LocalServerClient, app: DeviceApp, onChanged: () => void) {
  const confirm = useConfirm();
  const [isBusy, setBusy] = useState(false);
  const [lacks, setLacks] = useState({ rollback: false, restore: false });
  const restore = useAppRestore(client.deviceSn, app);
  const name = titleOf(app);

  const isBuilding = restore !== undefined && !isRestoreTerminal(restore);
  const [looks, setLooks] = useState(0);
  const key = `${client.deviceSn} ${app.name} ${app.created_at} ${app.current_version_id} ${isBuilding} ${looks}`;
  const { value, hasFailed } = useAnswer(key, () =>
    fetchAppVersions(client, app.name).catch((error: unknown) => {
      if (isUnsupportedVersionEndpoint(error)) return "unsupported" as const;
      throw error;
    }),
  );
  const [versions, setVersions] = useState<AppVersions | "unsupported" | "failed">();
  // What was there stays when it can't be read again.
  const next = value ?? versions ?? (hasFailed ? "failed" : undefined);
  if (next !== versions) setVersions(next);
  const readAgain = () => setLooks((before) => before + 1);
  const onOpen = useEffectEvent(() => void attachAppRestore(client, app));
  useEffect(() => onOpen(), []);

  const known = typeof versions === "object" ? versions : undefined;

  const rollback = async (version: AppVersion) => {
    if (isBusy || !known) return;
    const { revision } = known;
    const time = versionTimeInText(version);
    const isWanted = await confirm({
      // Several can be of one minute.
      title: version.version_number
        ? t("apps:versions.switchNumbered", { number: numberOf(version), time })
        : t("apps:versions.switchQuestion", { time }),
      description: t("apps:versions.switchNote", { name }),
      confirmLabel: t("apps:versions.rollbackHere"),
    });
    if (!isWanted) return;
    setBusy(true);
    const outcome = await switchAppVersion(client, app.name, version, revision);
    tellSwitch(outcome, name, time);
    if (outcome.kind === "unsupported") setLacks((before) => ({ ...before, rollback: true }));
    else if (outcome.kind !== "failed") {
      onChanged();
      readAgain();
    }
    setBusy(false);
  };

  const buildAgain = async (version: AppVersion) => {
    if (isBusy || !known) return;
    const { revision } = known;
    const time = versionTimeInText(version);
    const isWanted = await confirm({
      title: version.version_number
        ? t("apps:versions.restore.numbered", { number: numberOf(version), time })
        : t("apps:versions.restore.question", { time }),
      description: t("apps:versions.restore.questionNote", { name }),
      confirmLabel: t("apps:versions.restore.action"),
    });
    if (!isWanted) return;
    setBusy(true);
    // The device keeps it, and "today" is soon another day.
    const note = t("apps:versions.restore.note", { time: momentText(version.published_at) });
    const begin = await beginAppRestore(client, app.name, version, revision, note);
    if (begin.kind === "begun") void followAppRestore(client.deviceSn, app, begin.job);
    else if (begin.kind === "failed")
      notify.error(t("apps:versions.restore.rejected.failed", { message: begin.reason }));
    else notify.error(t(`apps:versions.restore.rejected.${begin.kind}`, { name }));
    if (begin.kind === "unsupported") setLacks((before) => ({ ...before, restore: true }));
    if (begin.kind === "stale" || begin.kind === "busy") void attachAppRestore(client, app);
    if (begin.kind === "stale" || begin.kind === "notFound") readAgain();
    setBusy(false);
  };

  let disabledReason: string | undefined;
  if (isBusy) disabledReason = t("apps:versions.busy");
  else if (isBuilding) disabledReason = t("apps:versions.building");
  return {
    versions,
    restore,
    disabledReason,
    rollback: lacks.rollback ? undefined : (version: AppVersion) => void rollback(version),
    buildAgain: lacks.restore ? undefined : (version: AppVersion) => void buildAgain(version),
  };
}
