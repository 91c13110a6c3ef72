import { useSyncExternalStore } from "react";
import { snMatches } from "#shared/device-serial.ts";
import { Scope } from "#shared/scope.ts";
import { useSignOut } from "#src/components/auth/use-sign-out.ts";
import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Ring } from "#src/components/ui/ring.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import "#src/i18n/profile.ts";
import { bindingOf, needsApplication } from "#src/services/devices/index.ts";
import { listen } from "#src/services/page/listen.ts";
import { selectBreaks, useConnectionStore } from "#src/stores/connection/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { desktop, isDetachedChat } from "#src/utils/desktop.ts";
import { isOnline } from "#src/utils/is-online.ts";
import { deviceNameOf } from "./device-name.ts";
import { DeviceRow } from "./device-row.tsx";
import type { useConnectAction } from "./use-connect-action.ts";

function followNetwork(listener: () => void): () => void {
  const scope = new Scope();
  listen(scope, window, "online", listener);
  listen(scope, window, "offline", listener);
  return () => scope.end();
}

type OutageScreenProps = { deviceSn: string | null; action: ReturnType<typeof useConnectAction> };

/** The wall in front of the house, while its device doesn't answer. */
export function OutageScreen({ deviceSn, action }: OutageScreenProps) {
  const { t } = useTranslation(["device", "auth", "profile"]);
  const signOut = useSignOut();
  const { openSettings } = useSettingsNav();
  const devices = useRelayStore((state) => state.devices);
  const switchingSn = useRelayStore((state) => state.switchingDeviceSn);
  const breaks = useConnectionStore(selectBreaks);
  const { pending, failure, choosing, refreshed, connect } = action;
  // Then nothing is wrong with the device, which may even be far away.
  const isCutOff = !useSyncExternalStore(followNetwork, isOnline);
  const own = bindingOf(devices, deviceSn);
  const isOutOfReach = own !== undefined && needsApplication(own);
  // A conversation in a window of its own lives on its device and nowhere else.
  const isDetached = isDetachedChat();
  const others = isDetached ? [] : devices.filter((device) => device !== own);
  const isBusy = pending !== null || switchingSn !== null;
  const isRetrying = pending === "retry" || (pending !== null && snMatches(pending, deviceSn));
  return (
    <div className="grid h-full grid-cols-1 items-center gap-12 overflow-y-auto bg-canvas px-6 py-12 text-primary md:grid-cols-[minmax(440px,1fr)_minmax(0,1fr)]">
      <section
        aria-labelledby="outage-title"
        className="w-full max-w-110 justify-self-center wrap-anywhere md:justify-self-end"
      >
        <h1 id="outage-title" className="text-display font-semibold tracking-(--tracking-display) text-balance">
          {t("outage.title", { device: deviceNameOf(deviceSn) })}
        </h1>
        <p className="mt-3 text-body text-secondary">
          {t(isCutOff ? "outage.cutOff" : isOutOfReach ? "profile:desktopOnly.device" : "outage.description")}
        </p>
        <div className="mt-6 flex flex-wrap gap-2">
          <Button data-device-reconnect-action="" busy={isRetrying} onClick={() => void connect()}>
            {t("outage.retry")}
          </Button>
          <Button
            variant="ghost"
            busy={pending === "refresh"}
            disabled={isBusy && pending !== "refresh"}
            onClick={() => void connect("refresh")}
          >
            {t("outage.refresh")}
          </Button>
        </div>
        <p role="status" className="mt-4 min-h-5 text-footnote text-secondary">
          {statusText()}
        </p>
        {others.length > 0 && (
          <ul className="mt-4 border-t border-line">
            {others.map((other) => (
              <DeviceRow
                key={other.device_sn}
                device={other}
                busy={snMatches(pending, other.device_sn) || snMatches(switchingSn, other.device_sn)}
                disabled={isBusy}
                label={t("outage.use")}
                onUse={() => void connect("switch", other.device_sn)}
              />
            ))}
          </ul>
        )}
        {!isDetached && (
          <div className="mt-4 -ml-3 flex flex-wrap gap-1">
            <Button
              variant="ghost"
              size="sm"
              onClick={() => openSettings("device", { deviceId: deviceSn ?? undefined })}
            >
              {t("profile:quickMenu.settings")}
            </Button>
            <Button variant="ghost" size="sm" onClick={() => void signOut()}>
              {t("auth:signOut.action")}
            </Button>
          </div>
        )}
      </section>
      <Ring className="hidden w-[min(520px,44vw)] max-w-full justify-self-center md:block" />
    </div>
  );

  function statusText() {
    if (choosing) return t(others.length ? "outage.choose" : "outage.noDevice");
    if (refreshed) return t("outage.refreshed");
    if (failure) return failureText(failure);
    return breaks !== undefined && t("conn.autoReconnectStopped", { count: breaks });
  }

  function failureText({ otherSn, localNetworkSn }: NonNullable<typeof failure>): string {
    if (otherSn) return t("outage.otherFailed", { device: deviceNameOf(otherSn) });
    const setting = desktop()?.localNetworkSettingsName;
    return localNetworkSn && setting ? t("outage.localNetworkFailed", { setting }) : t("outage.failed");
  }
}
