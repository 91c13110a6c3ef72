import { PanelLeft, Search } from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";
import { IconButton } from "#src/components/ui/icon-button.tsx";
import { Mark } from "#src/components/ui/mark.tsx";
import { leavesCornerToButtons, usesFramelessControls } from "#src/components/ui/window/frameless-controls.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import { useConversationSearchStore } from "#src/stores/conversation-search/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { searchLibrary, useRailLibrary } from "./rail-library.ts";

/** Opens and closes the rail; what it opens is what the user last had. */
export function RailToggle() {
  const { t } = useTranslation();
  const expanded = useWorkspaceStore(({ railExpanded }) => railExpanded);
  const setRailExpanded = useWorkspaceStore((state) => state.setRailExpanded);
  return (
    <IconButton label={t(expanded ? "rail.collapse" : "rail.expand")} onClick={() => setRailExpanded(!expanded)}>
      <PanelLeft aria-hidden />
    </IconButton>
  );
}

/**
 * What the system or the page draws at the window's upper edge: nothing over the page, the buttons of macOS in the
 * rail's corner, or a title bar above everything, which then may hold the rail's toggle.
 */
export type RailChrome = "none" | "mac-buttons" | "bar" | "bar-with-toggle";

export function railChrome(): RailChrome {
  if (leavesCornerToButtons()) return "mac-buttons";
  if (desktop()?.window?.usesNativeWindowControls) return "bar-with-toggle";
  return usesFramelessControls() ? "bar" : "none";
}

/** The rail's part of the window's top band. Its free space moves the window. */
export function RailTop({ expanded, chrome }: { expanded: boolean; chrome: RailChrome }) {
  const { t } = useTranslation();
  const isConnected = useConnectionStore(selectIsConnected);
  const show = useConversationSearchStore((state) => state.show);
  const isLibrary = useRailLibrary(({ mode }) => mode === "context");
  const hasToggle = chrome !== "bar-with-toggle";
  const hasBar = chrome.startsWith("bar");
  return (
    <div
      className={cn(
        "window-drag shrink-0",
        expanded
          ? ["flex items-center pl-3", hasBar ? "h-12" : "mt-2 h-14"]
          : ["grid justify-center pb-2", chrome === "mac-buttons" ? "pt-14" : "pt-3"],
      )}
    >
      {expanded && (
        <>
          {(chrome === "none" || chrome === "bar-with-toggle") && (
            <>
              <Mark state={isConnected ? "rest" : "away"} />
              <strong className="ml-2.75 min-w-0 truncate text-footnote font-semibold select-none">Morvane Tolv</strong>
            </>
          )}
          <span className="flex-1" />
          <IconButton
            label={t(isLibrary ? "rail.searchFiles" : "rail.search")}
            onClick={isLibrary ? searchLibrary : show}
          >
            <Search aria-hidden />
          </IconButton>
        </>
      )}
      {/* One button for both states, so that it keeps the focus. */}
      {hasToggle && <RailToggle />}
    </div>
  );
}
