import { useNavigate } from "@tanstack/react-router";
import { Ellipsis, Share2 } from "lucide-react";
import { useState } from "react";
import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/apps.ts";
import { prepareAppFrameURL } from "#src/services/apps/frame-address.ts";
import { primeSourceGatewaySession } from "#src/services/apps/source-gateway.ts";
import { getCurrentLocalServerClient, useLocalServerClient } from "#src/stores/connection/index.ts";
import { findLiveApp, type KeptApp, titleOf, useNasAppCatalog } from "#src/stores/device-apps/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { pause } from "#src/utils/pause.ts";
import { GeneratedAppFrame } from "./app-frame.tsx";
import { keepGeneratedAppPreview, loadGeneratedAppPreview } from "./app-preview.ts";
import { AppGone, AppState } from "./app-state.tsx";
import { AppTitleBar } from "./app-title-bar.tsx";
import { useNasAppAiFix } from "./use-app-ai-fix.ts";
import { useAppSharingCapabilities } from "./use-app-capabilities.ts";
import { useAppWakeGate } from "./use-wake-gate.ts";

/** By then a page has usually drawn what it shows. */
const BEFORE_PREVIEW_MS = 2500;

const AppShareDialog = laterComponent(async () => (await import("./app-share-dialog.tsx")).AppShareDialog);

/** One app with its title bar, or what keeps it from being shown. */
export function GeneratedAppRunner({ name, deviceSn, returnTo, isActive }: KeptApp & { isActive: boolean }) {
  const { t } = useTranslation(["common", "apps"]);
  const navigate = useNavigate();
  const client = useLocalServerClient();
  const { apps, status, reload } = useNasAppCatalog(deviceSn);
  const app = findLiveApp(apps, name);
  const title = app ? titleOf(app) : name;
  const capabilities = useAppSharingCapabilities(client);
  const [reloadToken, setReloadToken] = useState(0);
  const [isSharing, setIsSharing] = useState(false);
  const fix = useNasAppAiFix();
  const { openSettings } = useSettingsNav();

  /** A new frame for each load. The way to the device may have changed since the last one. */
  const prepare = async (frameName?: string) => {
    const now = getCurrentLocalServerClient();
    if (!now || now.deviceSn !== deviceSn) throw new Error("the device isn't connected");
    // It opens in any case, and says itself when it can't read the user's data.
    if (app?.source_gateway_read) await primeSourceGatewaySession(now, app);
    return prepareAppFrameURL(now, name, "http", frameName);
  };
  const { phase } = useAppWakeGate(app, reload, async () => touch(name), isActive);
  const [wasShown, setWasShown] = useState(false);
  // The device may put an app to sleep whose page is open. It wakes with the page's next word.
  const isShown = (phase === "mount" && (app !== undefined || status === "error")) || (phase === "waking" && wasShown);
  if (isShown !== wasShown) setWasShown(isShown);

  const version = app?.current_version_id ?? "";
  const takePreview = async (src: string) => {
    await pause(BEFORE_PREVIEW_MS);
    const picture = await desktop()?.generatedApps?.capturePreview?.(src);
    if (picture) keepGeneratedAppPreview(deviceSn, name, version, picture);
  };

  const back = () => void navigate({ to: returnTo ?? "/workspace/apps" });
  const inOwnWindow = async () => {
    const { baseUrl = "" } = client ?? {};
    const payload = { mode: "app", baseUrl, deviceSn, appName: name, title } as const;
    if (!(await desktop()?.previewWindow?.openApp?.(payload))) notify.error(t("apps:page.windowFailed"));
  };
  const inBrowser = async () => {
    if (!(await desktop()?.appGateway?.openInBrowser?.(name))) notify.error(t("apps:page.browserFailed"));
  };
  const actions = [
    { key: "reload", label: t("apps:page.reload"), onClick: () => setReloadToken((before) => before + 1) },
    ...(desktop() ? [{ key: "window", label: t("apps:page.ownWindow"), onClick: () => void inOwnWindow() }] : []),
    // Without the device's ticket another browser sees nothing.
    ...(desktop() && capabilities?.clientAccess === false
      ? [{ key: "browser", label: t("apps:page.inBrowser"), onClick: () => void inBrowser() }]
      : []),
  ];

  return (
    <>
      <AppTitleBar
        title={title}
        onBack={back}
        backLabel={t("apps:page.back")}
        end={
          app && (
            <>
              {capabilities?.supported && (
                <Button
                  variant="ghost"
                  size="toolbar-icon"
                  aria-label={t("apps:share.action")}
                  data-titlebar-control=""
                  onClick={() => setIsSharing(true)}
                >
                  <Share2 />
                </Button>
              )}
              <Dropdown items={actions} onSelect={() => {}} placement="bottomRight">
                <Button variant="ghost" size="toolbar-icon" aria-label={t("apps:page.more")} data-titlebar-control="">
                  <Ellipsis />
                </Button>
              </Dropdown>
            </>
          )
        }
      />
      <div className="min-h-0 flex-1">
        {apps && !app ? (
          <AppGone onBack={() => void navigate({ to: "/workspace/apps" })} />
        ) : isShown ? (
          <GeneratedAppFrame
            title={title}
            prepareSrc={prepare}
            reloadToken={reloadToken}
            preview={loadGeneratedAppPreview(deviceSn, name, version)}
            onShown={(src) => isActive && void takePreview(src)}
            onConnectorSettings={() => openSettings("connectors")}
          />
        ) : (
          app &&
          phase !== "mount" && (
            <AppState name={name} title={title} phase={phase} reload={reload} onFix={() => fix(client, name, title)} />
          )
        )}
      </div>
      {app && client && capabilities && (
        <AppShareDialog
          open={isSharing}
          onClose={() => setIsSharing(false)}
          app={app}
          client={client}
          capabilities={capabilities}
        />
      )}
    </>
  );
}

/** The device wakes a parked app when its page is asked for. */
async function touch(name: string): Promise<void> {
  const client = getCurrentLocalServerClient();
  await client?.request(`/api/v1/apps/${encodeURIComponent(name)}/http/`, { method: "HEAD", raw: true });
}
