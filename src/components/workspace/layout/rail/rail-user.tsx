import { Coins, LogOut, RefreshCw, Server, Settings } from "lucide-react";
import { useCallback, useEffect, useEffectEvent, useRef, useState } from "react";
import type { ApplicationMenuAction } from "#shared/bridge/menu-calls.ts";
import { useSignOut } from "#src/components/auth/use-sign-out.ts";
import { useAccountDisplay } from "#src/components/profile/account/account-display.ts";
import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import { AccountAvatar } from "#src/components/ui/account-avatar.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { bindingOf, tellingDeviceName } from "#src/services/devices/index.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useApplicationMenuStore } from "#src/stores/desktop-tray/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { withCommas } from "#src/utils/with-commas.ts";
import { useRest } from "../../use-rest.ts";
import { UpdateButton } from "../account/update-button.tsx";
import { type UpdateFlow, useUpdateFlow } from "../account/use-update-flow.ts";

const UpdateDialog = laterComponent(async () => (await import("../account/update-dialog.tsx")).UpdateDialog);

/** Who is signed in, with what concerns the account and the application as a whole. */
export function RailUser({ expanded }: { expanded: boolean }) {
  const { t } = useTranslation(["profile", "auth"]);
  const { name, avatar } = useAccountDisplay();
  const flow = useUpdateFlow();
  const { openSettings } = useSettingsNav();
  const rest = useRest();
  const retry = useRef<() => void>(undefined);
  const hearRetry = useCallback((next: typeof retry.current) => void (retry.current = next), []);
  const isLoggedIn = useAuthStore((state) => state.isLoggedIn);
  const { act, commands, isSigningOut, endSignOut } = useAccountActions(flow, isLoggedIn);
  const question = isSigningOut && <SignOutQuestion onEnd={endSignOut} />;
  const device = useDeviceAmongSeveral();
  if (!isLoggedIn) return <div className="h-3 shrink-0">{question}</div>;
  return (
    <div className="relative flex h-14 shrink-0 items-center gap-1">
      <Dropdown
        // What is chosen in the system's menu closes this one.
        key={commands}
        placement="topLeft"
        className="flex-1 items-center"
        items={[
          ...(rest
            ? [
                {
                  key: "credits",
                  icon: <Coins />,
                  label: <rest.CreditsFigure onRetry={hearRetry} />,
                  keepsOpen: () => retry.current !== undefined,
                },
              ]
            : []),
          ...(device ? [{ key: "devices", icon: <Server />, label: t("profile:quickMenu.devices") }] : []),
          { key: "settings", icon: <Settings />, label: t("profile:quickMenu.settings") },
          ...(desktop()?.checkForAppUpdate && flow.updates.app.phase !== "unsupported"
            ? [{ key: "check-for-updates", icon: <RefreshCw />, label: t("profile:quickMenu.checkForUpdates") }]
            : []),
          { key: "line", type: "divider" as const },
          { key: "logout", icon: <LogOut />, label: t("auth:signOut.action") },
        ]}
        onSelect={(key) => {
          if (key === "devices") openSettings("devices");
          else if (key !== "credits") act(key as ApplicationMenuAction);
          else if (retry.current) retry.current();
          else openSettings("credits");
        }}
      >
        <button
          type="button"
          aria-label={device ? withCommas([name, device]) : name}
          data-global-tooltip-target={expanded ? undefined : ""}
          className={cn(
            "flex h-9 min-w-0 flex-1 cursor-pointer items-center gap-1.5 rounded-control transition-colors select-none hover:bg-fill-hover",
            expanded ? "px-2" : "justify-center",
          )}
        >
          <AccountAvatar {...avatar} className="size-6 text-[0.6875rem]" />
          {expanded && (
            <span className="min-w-0 flex-1 text-left">
              <span dir="auto" className="block truncate text-small leading-4.5 font-medium">
                {name}
              </span>
              {device && (
                <span dir="auto" className="block truncate text-caption text-secondary">
                  {device}
                </span>
              )}
            </span>
          )}
        </button>
      </Dropdown>
      <UpdateButton flow={flow} expanded={expanded} />
      {expanded && rest && <rest.TaskCenterButton />}
      {expanded && rest && <rest.NoticeBell />}
      {flow.isDialogOpen && <UpdateDialog flow={flow} />}
      {question}
    </div>
  );
}

/** The name of the device in use, where there are others with which it could be confused. */
function useDeviceAmongSeveral(): string | undefined {
  const devices = useRelayStore((state) => state.devices);
  const sn = useConnectionStore(({ result, targetSn }) => result?.deviceSn ?? targetSn);
  const binding = devices.length > 1 ? bindingOf(devices, sn) : undefined;
  return binding && tellingDeviceName(binding, devices);
}

/** The account menu and the system's application menu do the same three things. */
function useAccountActions({ updates, checkForUpdates, closeDialog }: UpdateFlow, isLoggedIn: boolean) {
  const { openSettings } = useSettingsNav();
  const [commands, setCommands] = useState(0);
  const [isSigningOut, setSigningOut] = useState(false);
  const act = (action: ApplicationMenuAction) => {
    if (!isLoggedIn || updates.app.phase === "restarting") return;
    // The system's menu can be used while a dialog is open.
    setSigningOut(action === "logout");
    if (action === "check-for-updates") return checkForUpdates();
    closeDialog();
    if (action === "settings") openSettings("settings");
  };
  const fromMenu = useEffectEvent((action: ApplicationMenuAction) => {
    setCommands(commands + 1);
    act(action);
  });
  useEffect(() => {
    const end = desktop()?.applicationMenu?.onAction?.((action) => fromMenu(action));
    useApplicationMenuStore.setState({ ready: end !== undefined });
    return () => {
      end?.();
      useApplicationMenuStore.setState({ ready: false });
    };
  }, []);
  return { act, commands, isSigningOut, endSignOut: () => setSigningOut(false) };
}

/** Asks for as long as it is there. */
function SignOutQuestion({ onEnd }: { onEnd: () => void }): null {
  const signOut = useSignOut();
  const ask = useEffectEvent(() => void signOut().then(onEnd));
  useEffect(() => ask(), []);
  return null;
}
