import { History, Trash2 } from "lucide-react";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import type { SystemView } from "#src/stores/context-library/state.ts";

/** A view of the library that shows something else than a file. */
export function ContextSystemView({ view }: { view: SystemView }) {
  const { t } = useTranslation();
  return <EmptyState className="flex-1" icon={view === "recycle" ? Trash2 : History} title={t("notBuiltYet")} />;
}
