import { useState } from "react";
import { SegmentedControl } from "#src/components/ui/segmented-control.tsx";
import { changeLanguage, useTranslation } from "#src/i18n/index.ts";
import { useTheme } from "#src/utils/theme/theme-provider.tsx";
import { Buttons, Choices, Fields, Views } from "./controls.tsx";
import { Menus } from "./menus.tsx";
import { Notices, Overlays } from "./overlays.tsx";
import { Pages } from "./pages.tsx";
import { type SampleKind, sampleTexts } from "./sample-texts.ts";
import { Signs } from "./signs.tsx";
import { States } from "./states.tsx";
import { Tokens } from "./tokens.tsx";

/** Every control of the kit in every state, in both themes and languages and with long texts. */
export function Specimens() {
  const { theme, setTheme } = useTheme();
  const { i18n } = useTranslation();
  const [long, setLong] = useState(false);
  const texts: SampleKind = long ? "long" : i18n.language === "zh-CN" ? "zh-CN" : "en";
  const choose = (kind: SampleKind) => {
    setLong(kind === "long");
    void changeLanguage(kind === "zh-CN" ? "zh-CN" : "en");
  };
  const words = sampleTexts[texts];
  return (
    <main className="h-full overflow-y-auto bg-surface">
      <div className="mx-auto max-w-200 px-8 pb-24">
        <header className="sticky top-0 z-10 flex items-center gap-3 bg-surface py-5">
          <h1 className="flex-1 text-page font-semibold">Interface kit</h1>
          <SegmentedControl
            ariaLabel="Theme"
            selectionRole="radio"
            value={theme}
            onChange={setTheme}
            options={[
              { value: "light", label: "Light" },
              { value: "dark", label: "Dark" },
              { value: "system", label: "System" },
            ]}
          />
          <SegmentedControl
            ariaLabel="Texts"
            selectionRole="radio"
            value={texts}
            onChange={choose}
            options={[
              { value: "en", label: "English" },
              { value: "zh-CN", label: "中文" },
              { value: "long", label: "Long" },
            ]}
          />
        </header>
        {[Buttons, Fields, Choices, Views, Signs, Menus, Notices, Overlays, States, Pages, Tokens].map((Part) => (
          <Part key={Part.name} words={words} />
        ))}
      </div>
    </main>
  );
}
