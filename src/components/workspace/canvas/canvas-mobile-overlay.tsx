import { Drawer, DrawerContent, DrawerDescription, DrawerTitle } from "#src/components/ui/drawer.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { CanvasPanel } from "./canvas-panel.tsx";

/** The panel where there is no room beside the chat. */
export function CanvasMobileOverlay() {
  const { t } = useTranslation();
  const { canvasOpen, setCanvasOpen } = useWorkspaceStore();
  return (
    <Drawer direction="right" open={canvasOpen} onOpenChange={setCanvasOpen}>
      <DrawerContent>
        <DrawerTitle className="sr-only">{t("canvas.panelLabel")}</DrawerTitle>
        <DrawerDescription className="sr-only">{t("canvas.panelDesc")}</DrawerDescription>
        <CanvasPanel />
      </DrawerContent>
    </Drawer>
  );
}
