import { CatchBoundary, type ErrorComponentProps } from "@tanstack/react-router";
import { ArrowLeft, X } from "lucide-react";
import { memo, type ReactNode, useCallback, useContext, useLayoutEffect, useRef, useState } from "react";
import { captureRouteCrash, RouteCrashView } from "#src/components/app-crash-boundary/route-crash-view.tsx";
import { useCloudAcquisitionGesture } from "#src/components/cloud-host/use-acquisition-gesture.ts";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { takeFocus } from "#src/components/ui/overlay/focus.ts";
import {
  ProfileShellHeaderContext,
  SettingsExitGuardContext,
  SettingsHeaderRoomContext,
  type SettingsPageHeader,
  SettingsPageHeaderContext,
} from "#src/components/ui/settings/page-header.ts";
import { useTranslation } from "#src/i18n/profile.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { regionFacts } from "#src/utils/session/index.ts";
import { settingsScrollKey } from "#src/utils/settings/scroll-key.ts";
import type { WorkspaceSearch } from "#src/utils/settings/search.ts";
import { getSecondaryHeader, type ParentSection, type SettingsSection } from "#src/utils/settings/sections.ts";
import { captureSettingsFocus, restoreSettingsFocus, type SettingsFocusBookmark } from "./settings-focus.ts";
import { settingsPages } from "./settings-pages.ts";
import { SheetSearchContext, useSettingsNav } from "./use-settings-nav.ts";

type SheetProps = {
  search: WorkspaceSearch;
  section: SettingsSection;
  locked: boolean;
  /** Goes a page's own way back, unless its edits hold the user. */
  onLeave: (go: () => void) => void;
  onClose: () => void;
};

/** The sheet with the page on show: its title, the way back where it has one, and the way out. */
export function SettingsSheet({ search, section, locked, onLeave, onClose }: SheetProps) {
  const { t } = useTranslation(["profile", "device", "common"]);
  const { gotoSection } = useSettingsNav();
  const [places] = useState<Places>(() => new Map());
  const noDeviceBound = useRelayStore(({ devices }) => devices.length === 0);
  const [registered, setRegistered] = useState<SettingsPageHeader>();
  const [room, setRoom] = useState<HTMLElement | null>(null);
  const register = useCallback((header: SettingsPageHeader) => {
    setRegistered(header);
    return () => setRegistered((current) => (current === header ? undefined : current));
  }, []);
  const secondary = getSecondaryHeader(section, search, noDeviceBound);
  const title =
    registered?.title ??
    (secondary
      ? t(`${secondary.titleNs ?? "profile"}:${secondary.titleKey}` as "profile:shortcuts.title")
      : t(`nav.${section as ParentSection}`));
  const ownWay = registered?.onBack;
  const goBack =
    (ownWay && (() => onLeave(ownWay))) ??
    (secondary &&
      !registered &&
      (() => gotoSection(secondary.fallback, secondary.extra, { replace: secondary.replace ?? false })));
  const { settings, deviceId, storageCategory, creditsView, channel, deviceSetup } = search;
  const key = settingsScrollKey(settings, deviceId, storageCategory, creditsView, channel, deviceSetup);
  return (
    <section
      data-pane=""
      className="relative my-2 mr-2 flex min-w-0 flex-1 flex-col overflow-hidden rounded-bubble bg-surface shadow-sheet"
    >
      <header className="window-drag mx-auto flex h-16 w-full max-w-180 shrink-0 items-center px-10 max-md:pl-6.5">
        {goBack && (
          <Button
            variant="ghost"
            size="toolbar-icon"
            className="-ml-10 shrink-0 -outline-offset-3 max-md:-ml-4"
            data-settings-back=""
            data-titlebar-control=""
            aria-label={t("common:back")}
            disabled={locked}
            onClick={goBack}
          >
            <ArrowLeft />
          </Button>
        )}
        <h2 className={cn("min-w-0 flex-1 truncate text-title font-semibold", goBack && "ml-2")}>
          {section === "devices" || section === "device" ? (
            <DeviceSettingsTitle onOpenCloudPurchase={() => gotoSection("connect-device", { deviceSetup: "cloud" })}>
              {title}
            </DeviceSettingsTitle>
          ) : (
            title
          )}
        </h2>
        {/* In narrow windows the button that closes stands over the header's end. */}
        <div ref={setRoom} className="flex shrink-0 items-center not-empty:max-[1150px]:mr-4" />
      </header>
      <Button
        variant="ghost"
        size="toolbar-icon"
        className="absolute top-4 right-4"
        data-titlebar-control=""
        aria-label={t("common:close")}
        disabled={locked}
        onClick={onClose}
      >
        <X />
      </Button>
      <ProfileShellHeaderContext value={true}>
        <SettingsPageHeaderContext value={register}>
          <SettingsHeaderRoomContext value={room}>
            <CatchBoundary getResetKey={() => key} errorComponent={BrokenPage} onCatch={captureRouteCrash}>
              <PlaceKeeper key={key} places={places} name={key}>
                <SheetSearchContext value={search}>
                  <SectionPage section={section} />
                </SheetSearchContext>
              </PlaceKeeper>
            </CatchBoundary>
          </SettingsHeaderRoomContext>
        </SettingsPageHeaderContext>
      </ProfileShellHeaderContext>
    </section>
  );
}

type DeviceTitleProps = { children: ReactNode; onOpenCloudPurchase: () => void };

/** Where renting isn't offered openly, five clicks on it lead there. Elsewhere it is a title. */
function DeviceSettingsTitle({ children, onOpenCloudPurchase }: DeviceTitleProps) {
  const onClick = useCloudAcquisitionGesture(onOpenCloudPurchase);
  if (regionFacts().offersRent) return children;
  return (
    <button
      type="button"
      data-titlebar-control=""
      className="max-w-full cursor-default truncate text-left select-none"
      onClick={onClick}
    >
      {children}
    </button>
  );
}

/** The address names the page, so without a way past it every reload would end in the same crash. */
const BrokenPage = (crash: ErrorComponentProps) => (
  <div className="min-h-0 flex-1 overflow-y-auto">
    <RouteCrashView {...crash} />
  </div>
);

/** A page that hands over its header isn't drawn anew for that, or its new buttons would make a new header, and so on. */
const SectionPage = memo(function SectionPage({ section }: { section: SettingsSection }) {
  const report = useContext(SettingsExitGuardContext);
  // What a page has reported of its edits goes with it.
  useLayoutEffect(() => () => report?.({ dirty: false, locked: false }), [report]);
  const Page = settingsPages[section];
  return Page && <Page />;
});

/** Where the user was on each page. It lasts until the settings close. */
type Places = Map<string, { top: number; focus: SettingsFocusBookmark | undefined }>;

/** Scrolls a page, and puts whoever comes back to it where they were. */
function PlaceKeeper({ places, name, children }: { places: Places; name: string; children: ReactNode }) {
  const box = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const page = box.current;
    if (!page) return;
    const before = places.get(name);
    page.scrollTop = before?.top ?? 0;
    if (document.activeElement === document.body && !restoreSettingsFocus(page, before?.focus)) {
      takeFocus(document.querySelector("[data-settings-back]"));
    }
    return () => {
      places.set(name, { top: page.scrollTop, focus: captureSettingsFocus(page, document.activeElement) });
    };
  }, [places, name]);
  return (
    // Room for a scrollbar on both sides, so that long and short pages stand in the same place as their title.
    <div
      ref={box}
      // What has gone under the heading is cut at a line, not in the air.
      onScroll={({ currentTarget }) => currentTarget.toggleAttribute("data-scrolled", currentTarget.scrollTop > 0)}
      className="min-h-0 flex-1 overflow-y-auto has-[.sticky]:scroll-pt-14 border-t border-transparent transition-colors data-scrolled:border-line px-[calc(2.5rem-var(--scrollbar,0px))] max-md:px-[calc(1.625rem-var(--scrollbar,0px))] [scrollbar-gutter:stable_both-edges]"
    >
      <div className="mx-auto w-full max-w-160 pt-1 pb-10">{children}</div>
    </div>
  );
}
