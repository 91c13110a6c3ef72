import { ArrowLeft } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { SegmentedControl } from "#src/components/ui/segmented-control.tsx";
import { changeLanguage, useTranslation } from "#src/i18n/index.ts";
import { useTheme } from "#src/utils/theme/theme-provider.tsx";

export const HUB = "#/workspace/dev/design-system";

type GalleryPageProps = {
  title: string;
  /** Where the other galleries are listed, there is no way back. */
  isHub?: boolean;
  /** In place of the choice of a language. */
  texts?: ReactNode;
  /** Of the column that holds the specimens. */
  className?: string;
  children: ReactNode;
};

/** A page of specimens, with the theme and the language that they are looked at in. */
export function GalleryPage({ title, isHub = false, texts, className, children }: GalleryPageProps) {
  const { theme, setTheme } = useTheme();
  return (
    <main className="h-full overflow-y-auto bg-surface" data-scroller>
      <div className={cn("mx-auto max-w-200 px-8 pb-24", className)}>
        <header className="sticky top-0 z-10 flex flex-wrap items-center gap-3 bg-surface py-5">
          {!isHub && (
            <Button variant="ghost" size="toolbar-icon" asChild>
              <a href={HUB} aria-label="All galleries" data-titlebar-control="">
                <ArrowLeft />
              </a>
            </Button>
          )}
          <h1 className="flex-1 text-page font-semibold">{title}</h1>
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
          {texts ?? <LanguageControl />}
        </header>
        {children}
      </div>
    </main>
  );
}

function LanguageControl() {
  const { i18n } = useTranslation();
  return (
    <SegmentedControl
      ariaLabel="Language"
      selectionRole="radio"
      value={i18n.language === "zh-CN" ? "zh-CN" : "en"}
      onChange={(language) => void changeLanguage(language)}
      options={[
        { value: "en", label: "English" },
        { value: "zh-CN", label: "中文" },
      ]}
    />
  );
}
