import {
  Armchair,
  Bath,
  BrickWall,
  Check,
  Coffee,
  Dumbbell,
  Lightbulb,
  Monitor,
  Presentation,
  Sprout,
  SquareDashed,
  Trees,
} from "lucide-react";
import { memo, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/furnishing.ts";
import { publicAsset } from "#src/utils/public-asset.ts";
import type { LayoutEditor } from "../editing/layout-editor.ts";
import type { TownOfficeCatalogItem } from "../modules/furniture.ts";
import { agentOfficeCatalogThumbnailPath, FALLBACK_THUMBNAIL_PATH } from "../modules/registry.ts";
import { type FurnishingTab, furnishingTabs, itemName, itemsOfTab } from "./names.ts";
import { useEditorState } from "./use-editor.ts";

const icons: Record<FurnishingTab, typeof Monitor> = {
  work: Monitor,
  meeting: Presentation,
  lounge: Armchair,
  kitchen: Coffee,
  fitness: Dumbbell,
  plants: Sprout,
  bathroom: Bath,
  walls: BrickWall,
  outside: Trees,
  rugs: SquareDashed,
};

const ITEMS_ID = "agent-office-layout-catalog-items";

/** All furniture there is, to click or to drag into the room. */
export function FurnitureCatalogue({ editor }: { editor: LayoutEditor }) {
  const { t } = useTranslation("furnishing");
  const [tab, setTab] = useState<FurnishingTab>("lounge");
  const { placing } = useEditorState(editor);
  const step = (by: number) => {
    const next = furnishingTabs.at((furnishingTabs.indexOf(tab) + by) % furnishingTabs.length)!;
    setTab(next);
    document.querySelector<HTMLElement>(`[data-furnishing-tab="${next}"]`)?.focus();
  };
  return (
    <section
      aria-label={t("catalogue")}
      data-furnishing-shelf=""
      className="absolute inset-x-4 bottom-4 z-6 flex flex-col gap-1 rounded-card bg-elevated p-2 shadow-float"
    >
      <div role="tablist" aria-label={t("catalogue")} className="grid grid-flow-col">
        {furnishingTabs.map((one) => {
          const Icon = icons[one];
          const isOpen = one === tab;
          return (
            <button
              key={one}
              type="button"
              role="tab"
              aria-controls={ITEMS_ID}
              data-furnishing-tab={one}
              aria-selected={isOpen}
              tabIndex={isOpen ? 0 : -1}
              onClick={() => setTab(one)}
              onKeyDown={({ key }) => {
                if (key === "ArrowRight") step(1);
                if (key === "ArrowLeft") step(-1);
              }}
              className={cn(
                "relative flex min-w-0 cursor-pointer flex-col items-center gap-1 rounded-control px-1 pt-1 pb-2.5 text-footnote transition-colors hover:text-primary",
                isOpen
                  ? "font-medium text-primary after:absolute after:bottom-0 after:h-0.5 after:w-4 after:rounded-full after:bg-current"
                  : "text-secondary",
              )}
            >
              <Icon aria-hidden className="size-4.5" strokeWidth={1.75} />
              <span className="max-w-full truncate">{t(`tabs.${one}`)}</span>
            </button>
          );
        })}
      </div>
      {/* The ring around the chosen card needs room: what scrolls cuts it off. */}
      <ul
        className="-mx-1 -mb-1 flex scroll-sideways overscroll-x-contain p-1"
        id={ITEMS_ID}
        role="tabpanel"
        aria-label={t(`tabs.${tab}`)}
      >
        {itemsOfTab(tab).map((item) => (
          <Card key={item.id} item={item} editor={editor} isPlacing={placing === item.id} />
        ))}
      </ul>
    </section>
  );
}

/** The likeness of the piece itself follows the pointer, so the browser's own must not. */
const nothing = new Image();
nothing.src = "data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==";

interface CardProps {
  item: TownOfficeCatalogItem;
  editor: LayoutEditor;
  isPlacing: boolean;
}
const Card = memo(function Card({ item: { id, lightFixture }, editor, isPlacing }: CardProps) {
  const { t } = useTranslation("furnishing");
  return (
    <li className="contents">
      <button
        type="button"
        draggable
        aria-pressed={isPlacing}
        onClick={({ detail }) => {
          // Whoever has no pointer gets it put down.
          if (detail === 0) editor.placeSomewhere(id);
          else editor.startPlacing(id);
        }}
        onDragStart={({ dataTransfer }) => {
          dataTransfer.setData("text/plain", id);
          dataTransfer.setDragImage(nothing, 0, 0);
          dataTransfer.effectAllowed = "copy";
          if (!isPlacing) editor.startPlacing(id);
        }}
        // What was dropped where it can't stand stays in the hand.
        onDragEnd={({ dataTransfer }) => {
          if (dataTransfer.dropEffect === "none" && editor.state.placing) editor.cancel();
        }}
        className={cn(
          "relative flex w-28 shrink-0 cursor-pointer flex-col items-center gap-1.5 rounded-control px-1 pt-1 pb-2 text-footnote text-secondary transition-colors hover:bg-fill",
          isPlacing && "bg-fill font-medium text-primary",
        )}
      >
        <img
          src={publicAsset(agentOfficeCatalogThumbnailPath(id) ?? FALLBACK_THUMBNAIL_PATH)}
          alt=""
          loading="lazy"
          decoding="async"
          draggable={false}
          className="size-18 object-contain"
        />
        <span className="max-w-full truncate">{itemName(t, id)}</span>
        {isPlacing ? (
          <Check aria-hidden className="absolute top-2 right-2 size-3.5" />
        ) : (
          lightFixture && <Lightbulb aria-label={t("light")} className="absolute top-2 right-2 size-3.5" />
        )}
      </button>
    </li>
  );
});
