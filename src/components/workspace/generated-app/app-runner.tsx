import { useNavigate } from "@tanstack/react-router";
import { AppWindow, Ellipsis, Globe, MousePointerClick, RefreshCw, Share2, PanelRight } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/apps.ts";
import { whenAppEnds } from "#src/services/apps/beside/when-app-ends.ts";
import { prepareAppFrameURL } from "#src/services/apps/frame-address.ts";
import { primeSourceGateway } from "#src/services/apps/source-gateway.ts";
import { getCurrentLocalServerClient, useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { offerPageChat, type PutIntoComposer } from "#src/stores/context-chat/index.ts";
import { findLiveApp, type KeptApp, madeAtOf, titleOf, useNasAppCatalog } from "#src/stores/device-apps/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { pause } from "#src/utils/pause.ts";
import { standingNow } from "#src/utils/session/index.ts";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { GeneratedAppFrame } from "./app-frame.tsx";
import { keepGeneratedAppPreview, loadGeneratedAppPreview } from "./app-preview.ts";
import { AppGone, AppSought, AppState } from "./app-state.tsx";
import { AppTitleBar } from "./app-title-bar.tsx";
import type { Offer } from "./sidebar/app-chat.tsx";
import type { SidebarTab } from "./sidebar/app-sidebar.tsx";
import { useAppGuide } from "./sidebar/use-app-guide.ts";
import { useAppSession } from "./sidebar/use-app-session.ts";
import { useAppSessionTurnReload } from "./chat/use-turn-reload.ts";
import { openAppInWindow } from "./open-in-window.ts";
import { buildAiFixPrompt, LOG_LINES } from "./use-app-ai-fix.ts";
import { useAppSharingCapabilities } from "./use-app-capabilities.ts";
import { useListWhenOpened } from "./use-list-when-opened.ts";
import { useAppWakeGate } from "./use-wake-gate.ts";

/** By then a page has usually drawn what it shows. */
const BEFORE_PREVIEW_MS = 2500;

const AppSidebar = laterComponent(async () => (await import("./sidebar/app-sidebar.tsx")).AppSidebar);
const AppShareDialog = laterComponent(async () => (await import("./app-share-dialog.tsx")).AppShareDialog);

/** One app with its title bar, or what keeps it from being shown. */
export function GeneratedAppRunner({ name, deviceSn, returnTo, isActive }: KeptApp & { isActive: boolean }) {
  const { t } = useTranslation(["common", "apps"]);
  const navigate = useNavigate();
  // Another device may have an app of the same name.
  const connected = useStandingLocalServerClient();
  const client = connected?.deviceSn === deviceSn ? connected : undefined;
  const { apps, status, reload } = useNasAppCatalog(deviceSn);
  const app = findLiveApp(apps, name);
  const title = app ? titleOf(app) : name;
  const madeAt = madeAtOf(app);
  const isUnsure = useListWhenOpened({ apps, reload }, app !== undefined, isActive);
  // They are asked for anew with each connection. What stands on them may show a password that can't be seen again.
  const told = useAppSharingCapabilities(client);
  const [capabilities, setCapabilities] = useState(told);
  if (told && told !== capabilities) setCapabilities(told);
  const [reloadToken, setReloadToken] = useState(0);
  const [isSharing, setIsSharing] = useState(false);
  const [isOpen, setOpen] = useState(false);
  const [tab, setTab] = useState<SidebarTab>("chat");
  const [offered, setOffered] = useState<readonly Offer[]>([]);
  const offer = (one: Offer) => setOffered((before) => [...before, one]);
  const [isPicking, setPicking] = useState(false);
  const [wasOpen, setWasOpen] = useState(false);
  if (isOpen && !wasOpen) setWasOpen(true);
  const { session, look } = useAppSession(client, app, { isWanted: wasOpen, isShown: isOpen && isActive });
  const loadAgain = () => setReloadToken((before) => before + 1);
  const turns = useAppSessionTurnReload(session.status === "ready" ? session.sessionId : null, () => {
    void look();
    // The device doesn't say whether the app has changed.
    if (app && !app.current_version_id) loadAgain();
  });
  const openChat = () => {
    setTab("chat");
    setOpen(true);
  };
  const onGiven = useEffectEvent((put: PutIntoComposer) => {
    offer({ put });
    openChat();
  });
  const hasChat = isActive && client !== undefined && app !== undefined;
  useEffect(() => (hasChat ? offerPageChat((put) => onGiven(put)) : undefined), [hasChat]);
  const { openSettings } = useSettingsNav();

  /** A new frame for each load. The way to the device may have changed since the last one. */
  const prepare = async (frameName?: string) => {
    const now = getCurrentLocalServerClient();
    if (!now || now.deviceSn !== deviceSn) throw new Error("the device isn't connected");
    // It opens in any case, and says itself when it can't read the user's data.
    if (app?.source_gateway_read) await primeSourceGateway(now, app);
    return prepareAppFrameURL(now, name, "http", frameName, madeAt);
  };
  const instance = app?.created_at;
  const onMaybeGone = useEffectEvent(() => reload());
  // Another computer may delete the app that is open here.
  useEffect(() => {
    if (!isActive || !client || instance === undefined) return undefined;
    return whenAppEnds(client, name, () => onMaybeGone());
  }, [isActive, client, name, instance]);
  useEffect(() => () => desktop()?.appClientAccess?.release?.(name), [name]);
  const { phase } = useAppWakeGate(app, reload, async () => touch(deviceSn, name), isActive);
  const [wasShown, setWasShown] = useState(false);
  // The device may put an app to sleep whose page is open. It wakes with the page's next word.
  const isShown = (phase === "mount" && (app !== undefined || status === "error")) || (phase === "waking" && wasShown);
  if (isShown !== wasShown) setWasShown(isShown);

  const version = app?.current_version_id ?? "";
  const [shownVersion, setShownVersion] = useState(version);
  if (version && version !== shownVersion) {
    setShownVersion(version);
    // Nothing was shown before the first one.
    if (shownVersion) loadAgain();
  }
  useAppGuide({ client, app, isActive: isActive && isShown, isOpen, session, stamp: turns, onOpen: openChat });
  /** The question stands in the composer, and nothing is sent. */
  const fix = async () => {
    const logs = await client?.getNasAppLogs(name, LOG_LINES).catch(() => "");
    offer({ text: buildAiFixPrompt(title, logs ?? "") });
    openChat();
  };
  const takePreview = async (src: string) => {
    const { isOver } = standingNow();
    await pause(BEFORE_PREVIEW_MS);
    const picture = await desktop()?.generatedApps?.capturePreview?.(src);
    // A sign-out has removed those that were kept.
    if (picture && !isOver()) keepGeneratedAppPreview(deviceSn, name, version, picture);
  };

  const back = () => void navigate({ to: returnTo ?? "/workspace/apps" });
  const inOwnWindow = async () => {
    if (!app || !(await openAppInWindow(client, app, title))) notify.error(t("apps:page.windowFailed"));
  };
  const inBrowser = async () => {
    if (!(await desktop()?.appGateway?.openInBrowser?.(name))) notify.error(t("apps:page.browserFailed"));
  };
  const actions = [
    { key: "reload", label: t("apps:page.reload"), icon: <RefreshCw />, onClick: loadAgain },
    ...(desktop()?.generatedApps?.setPicking && isShown
      ? [
          {
            key: "pick",
            label: t("apps:page.pick"),
            icon: <MousePointerClick />,
            onClick: () => {
              openChat();
              setPicking(true);
            },
          },
        ]
      : []),
    ...(desktop()
      ? [{ key: "window", label: t("apps:page.ownWindow"), icon: <AppWindow />, onClick: () => void inOwnWindow() }]
      : []),
    // Without the device's ticket another browser sees nothing.
    ...(desktop() && capabilities?.clientAccess === false
      ? [{ key: "browser", label: t("apps:page.inBrowser"), icon: <Globe />, onClick: () => void inBrowser() }]
      : []),
  ];

  return (
    <div className="flex h-full">
      <ModuleFrame>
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
                {!isOpen && (
                  <IconTooltipButton
                    label={t("apps:chatSidebar.open")}
                    data-titlebar-control=""
                    className="grid size-8 cursor-pointer place-items-center rounded-control text-rest hover:bg-fill hover:text-primary"
                    onClick={openChat}
                  >
                    <PanelRight className="size-4 rtl:-scale-x-100" strokeWidth={1.75} aria-hidden />
                  </IconTooltipButton>
                )}
              </>
            )
          }
        />
        {isPicking && (
          <p role="status" className="shrink-0 bg-brand-soft px-6 py-2 text-footnote text-primary">
            {t("apps:page.picking")}
          </p>
        )}
        <div className="min-h-0 flex-1">
          {isUnsure ? (
            <AppSought />
          ) : apps && !app ? (
            <AppGone onBack={() => void navigate({ to: "/workspace/apps" })} />
          ) : isShown ? (
            <GeneratedAppFrame
              title={title}
              prepareSrc={prepare}
              reloadToken={reloadToken}
              preview={loadGeneratedAppPreview(deviceSn, name, version)}
              onShown={(src) => isActive && void takePreview(src)}
              onConnectorSettings={() => openSettings("connectors")}
              isPicking={isPicking && isActive}
              onPicked={(element) => {
                setPicking(false);
                if (element) offer({ element });
              }}
            />
          ) : (
            app && phase !== "mount" && <AppState name={name} title={title} phase={phase} reload={reload} onFix={fix} />
          )}
        </div>
      </ModuleFrame>
      {app && client && wasOpen && (
        <AppSidebar
          // Out of sight it gives the window's chat back.
          open={isOpen && isActive}
          onOpenChange={setOpen}
          tab={tab}
          onTabChange={setTab}
          client={client}
          app={app}
          session={session}
          offered={offered}
          onOffersTaken={() => setOffered([])}
          onChanged={() => void reload()}
        />
      )}
      {app && client && capabilities && (
        <AppShareDialog
          open={isSharing}
          onClose={() => setIsSharing(false)}
          app={app}
          client={client}
          capabilities={capabilities}
        />
      )}
    </div>
  );
}

/** The device wakes a parked app when its page is asked for. */
async function touch(deviceSn: string, name: string): Promise<void> {
  const client = getCurrentLocalServerClient();
  if (client?.deviceSn !== deviceSn) return;
  await client.request(`/api/v1/apps/${encodeURIComponent(name)}/http/`, { method: "HEAD", raw: true });
}
