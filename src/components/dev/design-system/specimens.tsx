import { useEffect, useState } from "react";
import { SegmentedControl } from "#src/components/ui/segmented-control.tsx";
import { i18n } from "#src/i18n/index.ts";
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
  const [theme, setTheme] = useState<"light" | "dark">("light");
  const [texts, setTexts] = useState<SampleKind>("en");
  useEffect(() => {
    const root = document.documentElement;
    const before = root.classList.contains("dark");
    root.classList.toggle("dark", theme === "dark");
    return () => void root.classList.toggle("dark", before);
  }, [theme]);
  useEffect(() => {
    const before = i18n.language;
    const language = texts === "zh-CN" ? "zh-CN" : "en";
    document.documentElement.lang = language;
    void i18n.changeLanguage(language);
    return () => void i18n.changeLanguage(before);
  }, [texts]);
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
            ]}
          />
          <SegmentedControl
            ariaLabel="Texts"
            selectionRole="radio"
            value={texts}
            onChange={setTexts}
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
