import { useLocation } from "@tanstack/react-router";
import { useEffect } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useBreakpoint } from "#src/components/ui/use-breakpoint.ts";
import { railLibrary } from "#src/components/workspace/files/pages.ts";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useConversationSearchStore } from "#src/stores/conversation-search/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { useRest } from "../../use-rest.ts";
import { useRailScrollOverflow } from "../feed/use-scroll-overflow.ts";
import { RailWorkspaceFeed } from "../feed/workspace-feed.tsx";
import { WindowsTitlebarControls } from "../history/windows-titlebar-controls.tsx";
import { RailChatNav } from "./rail-chat-nav.tsx";
import { useRailMemory } from "./rail-memory.ts";
import { isContextLibraryRoute, useRailLibrary } from "./rail-library.ts";
import { RailModeTabs } from "./rail-mode-tabs.tsx";
import { RailNav } from "./rail-nav.tsx";
import { railChrome, RailTop } from "./rail-top.tsx";
import { RailUser } from "./rail-user.tsx";
import { type SidebarResize, WorkspaceSidebarResizeHandle } from "./sidebar-resize.tsx";

const WorkspaceContextLibrary = laterComponent(async () => (await railLibrary()).WorkspaceContextLibrary);

const setBeside = (beside: HTMLElement | null) => useRailLibrary.setState({ beside });

/** The column on the wall that leads everywhere else. */
export function LeftRail({ resize }: { resize: SidebarResize }) {
  const expanded = useWorkspaceStore(({ railExpanded }) => railExpanded);
  const isSearching = useConversationSearchStore((state) => state.open);
  const rest = useRest(isSearching);
  const isWide = useBreakpoint("md");
  useRailMemory(isWide);
  useLeavingRail(isWide);
  const mode = useRailLibrary((state) => state.mode);
  const isSearchingLibrary = useRailLibrary((state) => state.mode === "context" && state.search > 0);
  const chrome = railChrome();
  return (
    <>
      {/* The sheet beside it brings 8 px of wall of its own. */}
      <aside
        data-workspace-rail=""
        className={cn(
          "relative flex min-h-0 shrink-0 flex-col bg-canvas pr-1 pl-3",
          // Without room for both, it lies over the page.
          expanded && !isWide && "z-110 mr-[calc(3.5rem-var(--rail-width))] pr-3 shadow-float",
          expanded ? "w-(--rail-width)" : chrome === "mac-buttons" ? "w-20" : "w-14",
        )}
      >
        {chrome === "bar-with-toggle" && <WindowsTitlebarControls />}
        <RailTop expanded={expanded} chrome={chrome} />
        {expanded && rest ? (
          <rest.RailSearch />
        ) : (
          <>
            {expanded && !isSearchingLibrary && (
              <div className="mb-3 grid shrink-0">
                <RailModeTabs mode={mode} onModeChange={(next) => useRailLibrary.setState({ mode: next })} />
              </div>
            )}
            {expanded && mode === "context" ? (
              <div ref={setSlot} data-context-rail-slot="" className="flex min-h-0 flex-1 flex-col" />
            ) : (
              <RailPlaces expanded={expanded} />
            )}
          </>
        )}
        <Foot expanded={expanded} />
        <RailContextLibrary isWide={isWide} />
        <LibraryPrefetch />
        <RailUser expanded={expanded} />
        {expanded && <WorkspaceSidebarResizeHandle resize={resize} />}
      </aside>
      <div ref={setBeside} className="contents" />
    </>
  );
}

/** What runs and what waits for the user, above the account. */
function Foot({ expanded }: { expanded: boolean }) {
  const rest = useRest();
  return (
    rest && (
      <>
        {expanded && <rest.RailTransfers />}
        <rest.RailWaiting expanded={expanded} />
      </>
    )
  );
}

function LibraryPrefetch() {
  const rest = useRest();
  return (
    rest && (
      <>
        <rest.ContextLibraryPrefetch />
        <rest.AgentSessions />
        <rest.ExplorerUploads />
        <rest.TaskCenter />
      </>
    )
  );
}

/** Where it covers the page, the rail goes as soon as the user has chosen where to go. */
function useLeavingRail(isWide: boolean): void {
  const setRailExpanded = useWorkspaceStore((state) => state.setRailExpanded);
  const href = useLocation({ select: (location) => location.href });
  useEffect(() => {
    if (href && !isWide) setRailExpanded(false);
  }, [href, isWide, setRailExpanded]);
}

/** New chat stays in view; the places and conversations below it scroll. */
function RailPlaces({ expanded }: { expanded: boolean }) {
  const { ref, scrollRegionOverflowing, scrollRegionScrolled } = useRailScrollOverflow(true);
  return (
    <>
      <RailChatNav expanded={expanded} />
      <div aria-hidden className={cn("-mt-px h-px shrink-0 transition-colors", scrollRegionScrolled && "bg-line")} />
      <div
        ref={ref}
        data-conversation-list-scroll=""
        className={cn(
          "wall-scroll min-h-0 flex-1 scroll-pb-6 pb-6",
          scrollRegionOverflowing && "mask-b-from-[calc(100%-24px)]",
        )}
      >
        <RailNav expanded={expanded} />
        {expanded && <RailWorkspaceFeed />}
      </div>
    </>
  );
}

const setSlot = (slot: HTMLElement | null) => useRailLibrary.setState({ slot });

/** The library beside other pages: its tree in the rail, and the file that is read. Its own page draws both itself. */
function RailContextLibrary({ isWide }: { isWide: boolean }) {
  const isOnPage = useLocation({ select: ({ pathname }) => isContextLibraryRoute(pathname) });
  const isWanted = useRailLibrary(({ slot, isReading }) => slot !== null || (isWide && isReading));
  return isWanted && !isOnPage && <WorkspaceContextLibrary />;
}
