import { useLocation } from "@tanstack/react-router";
import { ChevronRight, PinOff } from "lucide-react";
import { useId, useRef } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { SidebarNavButton } from "#src/components/ui/sidebar-nav-button.tsx";
import {
  setSidebarPinnedAppsCollapsed,
  useOpenGeneratedApp,
  useOpenNativePhotos,
  useSidebarAppPinning,
  useSidebarPinnedAppsCollapsed,
} from "#src/components/workspace/generated-app/rail-apps.ts";
import { useTranslation } from "#src/i18n/index.ts";
import type { PrepareLayoutAnimation } from "./group-animation.ts";

const APPS = "/workspace/apps/";

/** The app whose page is open; an address that isn't properly written names none. */
export function shownAppOf(pathname: string): string | undefined {
  if (!pathname.startsWith(APPS)) return undefined;
  try {
    return decodeURIComponent(pathname.slice(APPS.length).split("/", 1)[0] ?? "") || undefined;
  } catch {
    return undefined;
  }
}

type RailPinnedAppsProps = {
  expanded: boolean;
  deviceSn: string;
  subject: string;
  prepareLayoutAnimation: PrepareLayoutAnimation;
};

const endButton =
  "absolute right-1.5 grid size-6 cursor-pointer place-items-center rounded-chip text-rest shown-near transition-opacity group-hover/pin:opacity-100 hover:bg-fill-active hover:text-primary focus-visible:opacity-100";

/** The apps that the user keeps at hand, below the apps entry. */
export function RailPinnedApps({ expanded, deviceSn, subject, prepareLayoutAnimation }: RailPinnedAppsProps) {
  const { t } = useTranslation();
  const id = useId();
  const root = useRef<HTMLDivElement>(null);
  const { entries, unpin, unpinPhotos } = useSidebarAppPinning();
  const collapsed = useSidebarPinnedAppsCollapsed(deviceSn, subject);
  const openApp = useOpenGeneratedApp();
  const openPhotos = useOpenNativePhotos();
  const shown = useLocation({ select: ({ pathname }) => shownAppOf(pathname) });
  if (!entries.length) return null;
  const toggle = () => {
    prepareLayoutAnimation(collapsed, root.current);
    setSidebarPinnedAppsCollapsed(deviceSn, subject, !collapsed);
  };
  return (
    <div ref={root} className="relative">
      {expanded && (
        <IconTooltipButton
          label={t(collapsed ? "rail.showPinnedApps" : "rail.hidePinnedApps")}
          aria-expanded={!collapsed}
          aria-controls={id}
          className={cn(
            endButton,
            "-top-7.5 hover:opacity-100 [button:hover+*>&]:opacity-100",
            collapsed && "opacity-100",
          )}
          onClick={toggle}
        >
          <ChevronRight aria-hidden className={cn("size-3.5 transition-transform", !collapsed && "rotate-90")} />
        </IconTooltipButton>
      )}
      <div id={id} hidden={collapsed && expanded}>
        {entries.map((entry) => (
          <div key={entry.key} className="group/pin relative flex items-center">
            <SidebarNavButton
              icon={entry.icon}
              label={entry.title}
              expanded={expanded}
              active={entry.kind === "app" && entry.name === shown}
              disabled={!entry.canOpen}
              className={cn(expanded && "h-8 gap-2 pr-8 pl-9.5 [&>svg:first-child]:size-3.5")}
              onClick={() => (entry.kind === "app" ? openApp(entry.name) : openPhotos())}
            />
            {expanded && (
              <IconTooltipButton
                label={t("rail.unpinApp", { name: entry.title })}
                className={endButton}
                onClick={() => (entry.kind === "app" ? unpin(entry) : unpinPhotos())}
              >
                <PinOff aria-hidden className="size-3.5" />
              </IconTooltipButton>
            )}
          </div>
        ))}
      </div>
    </div>
  );
}
