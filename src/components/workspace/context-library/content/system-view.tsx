import { History } from "lucide-react";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/index.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { SystemView } from "#src/stores/context-library/state.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { useNasSpaces } from "#src/stores/device-files/nas-spaces.ts";
import { RecycleBinView } from "../../content/recycle/recycle-bin-view.tsx";

const SyncPage = laterComponent(async () => (await import("../import/footprints/sync-page.tsx")).AgentContextSyncPage);

type SystemViewProps = { view: SystemView; client: LocalServerClient | null };

/** A view of the library that shows something else than a file. */
export function ContextSystemView({ view, client }: SystemViewProps) {
  const { t } = useTranslation();
  const { spaces } = useNasSpaces();
  if (view === "agent-sync") return <SyncPage />;
  if (view !== "recycle") return <EmptyState className="flex-1" icon={History} title={t("notBuiltYet")} />;
  const onRestored = (dirs: readonly string[]) => dirs.forEach(useContextTreeStore.getState().invalidate);
  return <RecycleBinView client={client} variant="context" spaces={spaces} onRestored={onRestored} />;
}
