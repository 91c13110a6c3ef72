import { useEffect, useEffectEvent, useState } from "react";
import {
  AlertDialog,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from "#src/components/ui/alert-dialog.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/furnishing.ts";
import { isComposing } from "#src/utils/composing.ts";
import { isEditable } from "#src/utils/editable.ts";
import type { LayoutEditor } from "../editing/layout-editor.ts";
import type { TownSceneAdapter } from "../infrastructure/scene/adapter.ts";
import { FurnitureCatalogue } from "./catalogue.tsx";
import { FurnishingBar } from "./furnishing-bar.tsx";
import { SelectionTools } from "./selection-tools.tsx";
import type { Furnishing } from "./use-furnishing.ts";

interface PanelProps {
  furnishing: Furnishing;
  editor: LayoutEditor;
  scene: TownSceneAdapter | null;
  isActive: boolean;
}
/** All that one needs to furnish the office, around its picture. */
export function FurnishingPanel({ furnishing, editor, scene, isActive }: PanelProps) {
  const { t } = useTranslation("furnishing");
  const [isLeaving, setLeaving] = useState(false);
  const { isTrying, end, save, shelf } = furnishing;
  const close = () => {
    if (editor.state.draft.dirty) setLeaving(true);
    else end({ isForgotten: true });
  };
  useFurnishingKeys(editor, isActive && !isTrying && !isLeaving);
  return (
    <>
      {scene && !isTrying && <SelectionTools editor={editor} scene={scene} />}
      <FurnishingBar furnishing={furnishing} editor={editor} onClose={close} />
      {!isTrying && <FurnitureCatalogue editor={editor} />}
      {shelf.isFull && (
        <p
          role="alert"
          className="absolute inset-x-4 top-18 z-6 rounded-card bg-elevated p-3 text-footnote shadow-float"
        >
          {t("full")}
        </p>
      )}
      <AlertDialog open={isLeaving} onOpenChange={setLeaving}>
        <AlertDialogContent appearance="standard">
          <AlertDialogHeader>
            <AlertDialogTitle>{t("leaveTitle")}</AlertDialogTitle>
            <AlertDialogDescription>{t("leaveText")}</AlertDialogDescription>
          </AlertDialogHeader>
          <AlertDialogFooter layout="stacked">
            <Button variant="ghost" data-alert-dialog-cancel onClick={() => setLeaving(false)}>
              {t("tryEnd")}
            </Button>
            <Button
              variant="outline"
              onClick={() => {
                setLeaving(false);
                end({ isForgotten: true });
              }}
            >
              {t("discard")}
            </Button>
            <Button
              variant="outline"
              onClick={() => {
                setLeaving(false);
                end();
              }}
            >
              {t("later")}
            </Button>
            <Button
              onClick={() => {
                setLeaving(false);
                void save();
              }}
            >
              {t("save")}
            </Button>
          </AlertDialogFooter>
        </AlertDialogContent>
      </AlertDialog>
    </>
  );
}

const arrows: Record<string, readonly [-1 | 0 | 1, -1 | 0 | 1]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};
function useFurnishingKeys(editor: LayoutEditor, isOn: boolean): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    const { key, target, repeat, shiftKey, ctrlKey, metaKey, altKey } = event;
    if (isEditable(target) || isComposing(event) || event.defaultPrevented) return;
    // The rail, menus and dialogs stand outside of the page and have keys of their own, as the catalogue's tabs do.
    if (target instanceof Element && !target.matches("body, main, main :not([role='tablist'] *)")) return;
    if (altKey) return;
    const arrow = arrows[key];
    if (ctrlKey || metaKey) {
      const letter = key.toLowerCase();
      if (letter === "y" || (letter === "z" && shiftKey)) editor.redo();
      else if (letter === "z") editor.undo();
      else return;
    } else if (key.toLowerCase() === "r") editor.turn(shiftKey ? -1 : 1);
    else if (key === "Delete" || key === "Backspace") editor.remove();
    else if (key === "Escape") {
      if (editor.state.carried || editor.state.placing) editor.cancel();
      else editor.select(null);
    } else if (arrow && !editor.state.placing) {
      if (shiftKey) editor.nudge(...arrow);
      else if (!repeat) editor.selectNext(arrow.includes(1) ? 1 : -1);
    } else return;
    event.preventDefault();
  });
  useEffect(() => {
    if (!isOn) return undefined;
    window.addEventListener("keydown", press);
    return () => window.removeEventListener("keydown", press);
  }, [isOn]);
}
