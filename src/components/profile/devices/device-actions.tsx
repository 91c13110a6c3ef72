import { useEffect, useEffectEvent, useState } from "react";
import { snMatches } from "#shared/device-serial.ts";
import { openFeedback } from "#src/components/feedback/open-feedback.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { GhostButton, InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { useTranslation } from "#src/i18n/deviceSettings.ts";
import "#src/i18n/profile.ts";
import { isCloudHostDeviceBinding } from "#src/services/cloud-hosts/cloud-host-binding.ts";
import { bindingOf, clearManualHint, needsApplication, setManualHint } from "#src/services/devices/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import {
  begunRemovals,
  type DeviceUnbindMarker,
  hasDroppedOwner,
  keepDevice,
  markerOf,
  unbindDevice,
} from "#src/stores/device-unbind/index.ts";
import { useDeviceOtaStore } from "#src/stores/device-ota/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { waitingFor } from "#src/stores/waiting-here/index.ts";
import { isDetachedChat } from "#src/utils/desktop.ts";
import { tellUser } from "#src/utils/notices.ts";
import { useSettingsNav } from "../settings/use-settings-nav.ts";
import { ForceLanModal } from "./address-dialog.tsx";
import { useDeviceStatus } from "./device-status.ts";
import { useDeviceOfPage } from "./device-sub-page.tsx";
import { addressText, isAt, type ManualTarget } from "./manual-address.ts";
import { NotSentTo } from "./not-sent.tsx";
import { useOtherDevice } from "./use-other-device.ts";

/** Connects to the device, also at an address that the user knows. */
export function DeviceConnecting() {
  const { t } = useTranslation(["deviceSettings", "device", "profile"]);
  const { deviceSn } = useDeviceOfPage();
  const binding = useRelayStore(({ devices }) => bindingOf(devices, deviceSn));
  const status = useDeviceStatus()(deviceSn);
  const { failedSn, use: change } = useOtherDevice("device");
  const [isAsking, setAsking] = useState(false);
  const [isReconnecting, setReconnecting] = useState(false);
  const isOwn = useConnectionStore(({ result, targetSn }) => snMatches(result?.deviceSn ?? targetSn, deviceSn));

  const connectAt = async (target: ManualTarget) => {
    setManualHint(deviceSn, target.host, target.port);
    await connect(true);
    const { phase, result } = useConnectionStore.getState();
    if (phase === "connected" && snMatches(result?.deviceSn, deviceSn) && isAt(result, target)) return;
    // Otherwise each further connection would begin in vain.
    clearManualHint(deviceSn);
    tellUser("error", t("actions.notThere", { address: addressText(target) }));
  };
  const connect = async (isExplained = false) => {
    const binding = bindingOf(useRelayStore.getState().devices, deviceSn);
    if (!isOwn) return binding && change(binding);
    let isRejected = false;
    setReconnecting(true);
    await useConnectionStore.getState().reconnect({
      onBindingRejected: () => {
        isRejected = true;
        notify.error(t("device:connection.bindingRejected"));
      },
    });
    setReconnecting(false);
    const { phase, phaseDetail } = useConnectionStore.getState();
    if (phase === "failed" && !isRejected && !isExplained) notify.error(phaseDetail || t("device:failure.offline"));
  };
  // A conversation in a window of its own stays on its device.
  if (isDetachedChat()) return null;
  return (
    <InfoPanel>
      {!isOwn && binding && needsApplication(binding) ? (
        <ProfileSettingRow label={t("profile:desktopOnly.device")} />
      ) : (
        <ProfileSettingRow
          label={t(isOwn ? "actions.reconnectLabel" : "actions.useLabel")}
          statusRole="alert"
          statusTone="error"
          status={snMatches(failedSn, deviceSn) && t("device:failure.offline")}
          control={
            <GhostButton
              data-device-reconnect-action=""
              busy={isReconnecting || status === "connecting"}
              onClick={() => void connect()}
            >
              {t(isOwn ? "actions.reconnect" : "actions.use")}
            </GhostButton>
          }
        />
      )}
      <ProfileSettingRow
        label={t("actions.connectByIp")}
        actionLabel={t("actions.enter")}
        onAction={() => setAsking(true)}
      />
      {isAsking && (
        <ForceLanModal
          onCancel={() => setAsking(false)}
          onConfirm={(target) => {
            setAsking(false);
            void connectAt(target);
          }}
        />
      )}
    </InfoPanel>
  );
}

const problems = {
  DEVICE_UNBIND_BOARD_NOT_READY: "remove.notReady",
  DEVICE_UNBIND_WRONG_CONNECTION: "remove.notConnected",
  DEVICE_UNBIND_BOARD_CONNECTION_REQUIRED: "remove.notConnected",
  DEVICE_UNBIND_SUPPORT_UNCLEAR: "remove.supportUnclear",
} as const;

/** The removal that was begun for the device as the account has it now, or had it. */
function begunOf(deviceSn: string): DeviceUnbindMarker | undefined {
  const binding = bindingOf(useRelayStore.getState().devices, deviceSn);
  return binding ? markerOf(binding) : begunRemovals().find((one) => snMatches(one.device_sn, deviceSn));
}

/** Takes the device out of the account. */
export function DeviceRemoval() {
  const { t } = useTranslation("deviceSettings");
  const confirm = useConfirm();
  const { gotoSection, searchNow } = useSettingsNav();
  const { deviceSn, name, client } = useDeviceOfPage();
  const isUpgrading = useDeviceOtaStore((state) => state.isUpgrading(deviceSn));
  const [busy, setBusy] = useState(false);
  const [problem, setProblem] = useState<keyof typeof problems | "kept" | "other">();
  const own = useRelayStore(({ devices }) => bindingOf(devices, deviceSn));
  const isRented = own !== undefined && isCloudHostDeviceBinding(own);
  const begun = begunOf(deviceSn);
  const isBegun = begun !== undefined;
  /** As long as the device has its owner, the removal can be given up. */
  const mayKeep = !busy && begun?.phase === "BOARD_PENDING";
  const isSupportLeft = problem === "DEVICE_UNBIND_SUPPORT_UNCLEAR";

  const act = async (work: () => Promise<void>) => {
    if (busy) return;
    setBusy(true);
    setProblem(undefined);
    try {
      await work();
    } catch (error) {
      console.warn("[device-detail] unbind failed:", error);
      const code = error instanceof Error ? error.message : "";
      setProblem(code in problems ? (code as keyof typeof problems) : "other");
    }
    setBusy(false);
  };
  const remove = () =>
    act(async () => {
      const binding = bindingOf(useRelayStore.getState().devices, deviceSn);
      const { binding_id: id = "" } = begunOf(deviceSn) ?? {};
      if (!binding && !id) return;
      await unbindDevice(binding ?? { id, device_sn: deviceSn, user_id: "" }, client, { isSupportLeft });
      const { settings, deviceId = deviceSn } = searchNow();
      if (settings === "device" && snMatches(deviceId, deviceSn)) gotoSection("devices");
    });
  const keep = () =>
    act(async () => {
      if (begun && !(await keepDevice(begun, client))) setProblem("kept");
    });
  // What has no owner any more can only be finished.
  const goOn = useEffectEvent(async () => {
    if (begun && (await hasDroppedOwner(begun, client).catch(() => false))) await remove();
  });
  // What the page shows of it follows from the work, not from its opening.
  useEffect(() => {
    const timer = setTimeout(() => void goOn());
    return () => clearTimeout(timer);
  }, []);
  const ask = async () => {
    // Whoever goes on in spite of support has said yes already.
    const isAgreed = isBegun || isSupportLeft;
    const waiting = isAgreed ? undefined : await waitingFor(deviceSn);
    const isSure =
      isAgreed ||
      (await confirm({
        title: t("remove.title", { device: name }),
        description: (
          <>
            <p>{t(isRented ? "remove.rentedText" : "remove.text")}</p>
            {waiting && <NotSentTo waiting={waiting} />}
          </>
        ),
        confirmLabel: t("remove.action"),
        cancelLabel: t("remove.keep"),
        tone: "destructive",
      }));
    if (isSure) await remove();
  };
  const why = !client && !isBegun && !isRented ? "notConnected" : isUpgrading ? "upgrading" : undefined;
  return (
    <InfoPanel>
      <ProfileSettingRow
        label={t("remove.label")}
        description={t(`remove.${why ?? (mayKeep ? "begun" : isRented ? "rented" : "description")}`)}
        statusRole="alert"
        statusTone="error"
        status={
          problem
            ? problem === "other"
              ? t(isBegun ? "remove.unfinished" : "remove.failed")
              : t(problem === "kept" ? "remove.gone" : problems[problem])
            : undefined
        }
        control={
          <>
            {mayKeep && <GhostButton onClick={() => void keep()}>{t("remove.keep")}</GhostButton>}
            <GhostButton className="text-error" disabled={why !== undefined} busy={busy} onClick={() => void ask()}>
              {t(isSupportLeft ? "remove.anyway" : isBegun && !busy ? "remove.goOn" : "remove.action")}
            </GhostButton>
          </>
        }
      />
      {why === "notConnected" && (
        <ProfileSettingRow
          label={t("remove.lost")}
          description={t("remove.lostText")}
          actionLabel={t("remove.askSupport")}
          onAction={openFeedback}
        />
      )}
    </InfoPanel>
  );
}
