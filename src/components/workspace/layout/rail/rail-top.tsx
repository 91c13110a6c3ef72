import { PanelLeft, Search } from "lucide-react";
import { IconButton } from "#src/components/ui/icon-button.tsx";
import { Mark } from "#src/components/ui/mark.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import { useConversationSearchStore } from "#src/stores/conversation-search/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";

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

type RailTopProps = { expanded: boolean; toggle: boolean; name: boolean };

/** The rail's part of the window's top band. Its free space moves the window. */
export function RailTop({ expanded, toggle, name }: RailTopProps) {
  const { t } = useTranslation();
  const isConnected = useConnectionStore(selectIsConnected);
  const show = useConversationSearchStore((state) => state.show);
  if (!expanded) {
    return <div className="window-drag flex h-14 shrink-0 items-center justify-center">{toggle && <RailToggle />}</div>;
  }
  return (
    <div className="window-drag mt-2 flex h-14 shrink-0 items-center pl-3">
      {name && (
        <>
          <Mark state={isConnected ? "rest" : "away"} />
          <strong className="ml-2.75 min-w-0 truncate text-footnote font-semibold select-none">Morvane Tolv</strong>
        </>
      )}
      <span className="flex-1" />
      <IconButton label={t("rail.search")} onClick={show}>
        <Search aria-hidden />
      </IconButton>
      {toggle && <RailToggle />}
    </div>
  );
}
