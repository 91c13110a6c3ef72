import { useState } from "react";
import { SegmentedControl } from "#src/components/ui/segmented-control.tsx";
import { useTranslation } from "#src/i18n/index.ts";

export type RailMode = "agent" | "context";

type RailModeTabsProps = { mode: RailMode; onModeChange: (mode: RailMode) => void };

/** What the rail lists: the agents' chats, or the library. */
export function RailModeTabs({ mode, onModeChange }: RailModeTabsProps) {
  const { t } = useTranslation();
  // A choice made by key is there at once; one made by pointer slides to where the pointer is.
  const [slides, setSlides] = useState(false);
  const options = [
    { value: "agent", label: t("workspaceV2.tabAgent") },
    { value: "context", label: t("workspaceV2.tabContext") },
  ] as const;
  return (
    <div
      className="grid"
      onKeyDownCapture={() => setSlides(false)}
      onClickCapture={(event) => setSlides(event.detail > 0)}
    >
      <SegmentedControl<RailMode>
        value={mode}
        options={options}
        ariaLabel={options.map(({ label }) => label).join(" / ")}
        className={
          slides
            ? "[&>span]:duration-(--motion-expand) [&>span]:ease-(--motion-ease-slide)"
            : "[&>span]:transition-none"
        }
        onChange={onModeChange}
      />
    </div>
  );
}
