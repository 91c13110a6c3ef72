import { useLocation, useNavigate } from "@tanstack/react-router";
import { Fragment, useEffect } from "react";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useAppsSupported } from "#src/stores/device-apps/supported.ts";
import {
  type GuideDestination,
  reconcileScheduledShortcutIntent,
  useShortcutDestinationGuideStore,
} from "#src/stores/destination-guides/index.ts";
import { hasAgentOffice, useAgentOfficeEnabled } from "../../community/agent-office/preferences.ts";
import { useRailMoreLayoutAnimation } from "./group-animation.ts";
import { isAt, MORE_NAV, type NavEntry, PRIMARY_NAV } from "./nav-entries.ts";
import { beginAgain } from "./place-beginnings.ts";
import { PrimaryNavButton } from "./primary-nav-button.tsx";
import { RailMoreNav } from "./rail-more-nav.tsx";

const RailGuide = laterComponent(async () => (await import("./rail-guide.tsx")).RailGuide);

/** The guide that is shown now. One to the page that the user is at, however they got there, has done its work. */
function useShownGuide(pathname: string): GuideDestination | undefined {
  const destination = useShortcutDestinationGuideStore(({ activeGuide, guideDeviceConnected }) =>
    guideDeviceConnected ? activeGuide?.destination : undefined,
  );
  const entry = PRIMARY_NAV.find(({ key }) => key === destination);
  const isThere = entry !== undefined && isAt(pathname, entry);
  useEffect(() => {
    if (destination && isThere) useShortcutDestinationGuideStore.getState().dismissGuide(destination);
  }, [destination, isThere]);
  return isThere ? undefined : destination;
}

const RailPinnedApps = laterComponent(async () => (await import("./rail-pinned-apps.tsx")).RailPinnedApps);

/** Guides are shown beside the entries that they lead to, so they wait for the rail. */
function useGuideHost(deviceSn: string | null): void {
  useEffect(() => {
    const { setGuideDeviceSn, setGuideHostAvailable } = useShortcutDestinationGuideStore.getState();
    setGuideDeviceSn(deviceSn);
    setGuideHostAvailable(true);
    void reconcileScheduledShortcutIntent();
    return () => setGuideHostAvailable(false);
  }, [deviceSn]);
}

/** An app that is open may have a row of its own, which is then the current one. */
const isInsideApp = (pathname: string, { key, href }: NavEntry) =>
  key === "artifacts" && pathname.startsWith(`${href}/`);

const prepareOffice = () =>
  void import("../../community/agent-office/entry-warm-up.ts").then(
    ({ prepareAgentOfficeEntry }) => prepareAgentOfficeEntry(),
    () => undefined,
  );

/** The places of the workspace beside the chats. */
export function RailNav({ expanded }: { expanded: boolean }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const pathname = useLocation({ select: (location) => location.pathname });
  const deviceSn = useConnectionStore(({ result }) => result?.deviceSn ?? null);
  const subject = useAuthStore(({ userInfo }) => userInfo?.sub ?? "");
  const { nav, prepareLayoutAnimation } = useRailMoreLayoutAnimation();
  const isOfficeEnabled = useAgentOfficeEnabled();
  const showsApps = useAppsSupported(({ supported }) => supported !== false);
  useGuideHost(deviceSn);
  const guide = useShownGuide(pathname);

  const primary = PRIMARY_NAV.filter(({ key }) => key !== "artifacts" || showsApps);
  const hidden = new Set(hasAgentOffice() && isOfficeEnabled ? [] : ["office"]);
  const open = (entry: NavEntry) => {
    if (isAt(pathname, entry)) beginAgain(entry.key);
    void navigate({ to: entry.href });
  };
  return (
    <nav ref={nav} aria-label={t("nav.mainNav")}>
      {primary.map((entry) => (
        <Fragment key={entry.key}>
          <PrimaryNavButton
            item={entry}
            expanded={expanded}
            active={isAt(pathname, entry) && !isInsideApp(pathname, entry)}
            highlighted={isInsideApp(pathname, entry)}
            label={t(entry.labelKey)}
            underConstructionLabel={t("workspaceV2.underConstruction")}
            onClick={() => open(entry)}
          />
          {entry.key === guide && (
            <RailGuide destination={guide} anchor={() => nav.current?.querySelector(`[data-nav="${guide}"]`) ?? null} />
          )}
          {entry.key === "artifacts" && (
            <RailPinnedApps
              expanded={expanded}
              deviceSn={deviceSn ?? ""}
              subject={subject}
              prepareLayoutAnimation={prepareLayoutAnimation}
            />
          )}
        </Fragment>
      ))}
      <RailMoreNav
        expanded={expanded}
        prepareLayoutAnimation={prepareLayoutAnimation}
        items={MORE_NAV.filter(({ key }) => !hidden.has(key)).map((entry) => ({
          key: entry.key,
          icon: <entry.icon aria-hidden />,
          label: t(entry.labelKey),
          active: isAt(pathname, entry),
          onSelect: () => open(entry),
          onIntent: entry.key === "office" ? prepareOffice : undefined,
        }))}
      />
    </nav>
  );
}
