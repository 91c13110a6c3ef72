import { useEffect, useState } from "react";
import { canonicalSn } from "#shared/device-serial.ts";
import { AccountAvatar } from "#src/components/ui/account-avatar.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { SidebarNavButton } from "#src/components/ui/sidebar-nav-button.tsx";
import { leavesCornerToButtons } from "#src/components/ui/window/frameless-controls.ts";
import { useTranslation } from "#src/i18n/profile.ts";
import { useDeviceOtaStore } from "#src/stores/device-ota/store.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { PARENT_SECTIONS, type ParentSection } from "#src/utils/settings/sections.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { useAccountDisplay } from "../account/account-display.ts";
import { sectionIcons, settingsPages } from "./settings-pages.ts";

type SettingsSidebarProps = {
  page: boolean;
  expanded: boolean;
  /** The section on show, or the one that the page on show belongs to. */
  current: string;
  locked: boolean;
  onOpen: (section: ParentSection) => void;
};

export function SettingsSidebar({ page, expanded, current, locked, onOpen }: SettingsSidebarProps) {
  const { t } = useTranslation("profile");
  const devices = useRelayStore((state) => state.devices);
  const hasNews = useDeviceOtaStore(({ bySn }) =>
    devices.some(({ device_sn: sn }) => bySn[canonicalSn(sn) ?? ""]?.latest),
  );
  return (
    <nav
      aria-label={t("quickMenu.settings")}
      data-pane=""
      className={cn(
        "wall-scroll mx-0 flex shrink-0 scroll-py-2 flex-col pb-2",
        expanded ? "w-66 pl-3" : "w-14",
        page && leavesCornerToButtons() ? "pt-14" : "pt-5",
      )}
    >
      {expanded && <SidebarAccountCard />}
      {PARENT_SECTIONS.filter((section) => settingsPages[section]).map((section) => {
        const Icon = sectionIcons[section];
        const loadAhead = () => void settingsPages[section]?.load?.().catch(() => {});
        return (
          <SidebarNavButton
            key={section}
            icon={<Icon aria-hidden />}
            label={t(`nav.${section}`)}
            expanded={expanded}
            active={section === current}
            trailing={
              section === "devices" &&
              hasNews && <span aria-hidden data-attention="" className="size-1.5 shrink-0 rounded-full bg-error" />
            }
            disabled={locked}
            // Arrow keys lead to the others, and Tab to the page.
            tabIndex={section === current ? 0 : -1}
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the dialog has just been opened for this page
            autoFocus={!page && section === current}
            className={cn("disabled:pointer-events-none disabled:opacity-40", !page && expanded && "h-11")}
            onPointerEnter={loadAhead}
            onFocus={loadAhead}
            onClick={() => onOpen(section)}
          />
        );
      })}
      {expanded && <SidebarDesktopVersion />}
    </nav>
  );
}

function SidebarAccountCard() {
  const { name, identifier, avatar } = useAccountDisplay();
  return (
    <div className="flex items-center gap-3 px-3 pt-1 pb-4">
      <AccountAvatar {...avatar} className="size-11 text-[1.0625rem]" />
      <div className="min-w-0">
        <div dir="auto" className="truncate text-left text-small font-semibold">
          {name}
        </div>
        {identifier && <div className="truncate text-caption text-tertiary">{identifier}</div>}
      </div>
    </div>
  );
}

/** The version of the pages in use; in a browser there is nothing to tell. */
function SidebarDesktopVersion() {
  const { t } = useTranslation("profile");
  const [version, setVersion] = useState("");
  useEffect(() => {
    const { isOver, end } = ownLife();
    void readVersion().then(
      (found) => !isOver() && setVersion(found.trim().replace(/^v(?=\d)/i, "")),
      () => {},
    );
    return end;
  }, []);
  if (!version) return null;
  return (
    <div className="mt-auto px-3 pt-4 pb-2 text-caption text-tertiary tabular-nums">
      {t("nav.currentDesktopVersion", { version })}
    </div>
  );
}

async function readVersion(): Promise<string> {
  const host = desktop();
  if (host?.getRendererInfo) return (await host.getRendererInfo()).current;
  return (await host?.getVersion?.()) ?? "";
}
