import { useRouter } from "@tanstack/react-router";
import { Hammer } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { isDetachedChat } from "#src/utils/desktop.ts";

/** Holds the sheet of a workspace page that has an address and no screen so far. */
export function PageToCome() {
  const { t } = useTranslation();
  const { history } = useRouter();
  // A chat's own window has no rail that leads back.
  const back = isDetachedChat() && (
    <Button variant="outline" size="sm" onClick={() => history.back()}>
      {t("back")}
    </Button>
  );
  return (
    <ModuleFrame>
      <EmptyState icon={Hammer} title={t("notBuiltYet")} action={back} className="flex-1" />
    </ModuleFrame>
  );
}
