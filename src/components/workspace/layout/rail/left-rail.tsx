import { useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { desktop } from "#src/utils/desktop.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { RailChatNav } from "./rail-chat-nav.tsx";
import { type RailMode, RailModeTabs } from "./rail-mode-tabs.tsx";
import { RailNav } from "./rail-nav.tsx";
import { RailTop } from "./rail-top.tsx";
import { RailUser } from "./rail-user.tsx";
import { type SidebarResize, WorkspaceSidebarResizeHandle } from "./sidebar-resize.tsx";

/** The column on the wall that leads everywhere else. */
export function LeftRail({ resize }: { resize: SidebarResize }) {
  const expanded = useWorkspaceStore(({ railExpanded }) => railExpanded);
  const [mode, setMode] = useState<RailMode>("agent");
  const host = desktop();
  const isMac = host?.platform === "darwin";
  return (
    // The sheet beside it brings 8 px of wall of its own.
    <aside
      data-workspace-rail=""
      className={cn(
        "relative flex min-h-0 shrink-0 flex-col pr-1 pl-3",
        expanded ? "w-(--rail-width)" : isMac ? "w-20" : "w-14",
      )}
    >
      <RailTop expanded={expanded} toggle={!host?.window?.usesNativeWindowControls} name={!isMac} />
      {expanded && (
        <div className="mb-3 grid">
          <RailModeTabs mode={mode} onModeChange={setMode} />
        </div>
      )}
      {mode === "context" && expanded ? (
        <RailContextSlot />
      ) : (
        <>
          <RailChatNav expanded={expanded} />
          <div data-conversation-list-scroll="" className="-mx-1 min-h-0 flex-1 overflow-y-auto px-1">
            <RailNav expanded={expanded} />
          </div>
        </>
      )}
      <RailUser expanded={expanded} />
      {expanded && <WorkspaceSidebarResizeHandle resize={resize} />}
    </aside>
  );
}

/** Where the library draws its tree. */
function RailContextSlot() {
  const { t } = useTranslation();
  return (
    <div data-context-rail-slot="" className="min-h-0 flex-1 overflow-y-auto">
      <p className="px-3 py-2 text-footnote text-tertiary">{t("rail.libraryToCome")}</p>
    </div>
  );
}
