import { Hammer } from "lucide-react";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { useTranslation } from "#src/i18n/index.ts";

/** Holds the sheet of a workspace page that has an address and no screen so far. */
export function PageToCome() {
  const { t } = useTranslation();
  return (
    <ModuleFrame>
      <EmptyState icon={Hammer} title={t("notBuiltYet")} className="flex-1" />
    </ModuleFrame>
  );
}
