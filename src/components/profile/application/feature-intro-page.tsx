import { ChevronDown, ChevronRight } from "lucide-react";
import { useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { InfoPanel } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { uiLocale, useTranslation } from "#src/i18n/profile.ts";
import { useSettingsNav } from "../settings/use-settings-nav.ts";

type FeatureIntroEntry = { id: "first"; version: string; date: string };

/** Newest first. Each has a summary and three points among the texts. */
const entries: readonly FeatureIntroEntry[] = [{ id: "first", version: "0.1", date: "2026-12" }];

/** What each major update brought. */
export function FeatureIntroPage() {
  const { t } = useTranslation("profile");
  const { back } = useSettingsNav();
  const [expanded, setExpanded] = useState(entries[0]?.id);
  return (
    <SubViewLayout title={t("featureIntro.title")} onBack={() => back("settings")}>
      <InfoPanel>
        {entries.map((entry, at) => (
          <FeatureIntroRow
            key={entry.id}
            entry={entry}
            expanded={entry.id === expanded}
            last={at === entries.length - 1}
            onToggle={() => setExpanded(entry.id === expanded ? undefined : entry.id)}
          />
        ))}
      </InfoPanel>
    </SubViewLayout>
  );
}

type FeatureIntroRowProps = { entry: FeatureIntroEntry; expanded: boolean; last: boolean; onToggle: () => void };

function FeatureIntroRow({ entry, expanded, last, onToggle }: FeatureIntroRowProps) {
  const { t } = useTranslation("profile");
  const Chevron = expanded ? ChevronDown : ChevronRight;
  const month = new Date(`${entry.date}-15`).toLocaleDateString(uiLocale(), { year: "numeric", month: "long" });
  return (
    <div className={cn(!last && "border-b border-line")}>
      <button
        type="button"
        aria-expanded={expanded}
        className="-mx-2 my-0.5 flex w-[calc(100%+16px)] cursor-pointer items-center gap-3 rounded-control px-2 py-2.5 text-left -outline-offset-3 transition-colors hover:bg-fill"
        onClick={onToggle}
      >
        <span className="min-w-0 flex-1">
          <span className="block text-small font-medium">
            {t("featureIntro.majorUpdateTitle", { version: entry.version })}
          </span>
          <span className="block text-footnote text-tertiary">{month}</span>
        </span>
        <Chevron aria-hidden className="shrink-0 text-rest" />
      </button>
      {expanded && (
        <div className="pt-1 pb-4 text-small text-secondary">
          <p>{t(`featureIntro.items.${entry.id}.summary`)}</p>
          <ul className="mt-2 flex list-[square] flex-col gap-1 pl-4 marker:text-rest">
            {t(`featureIntro.items.${entry.id}.points`, { returnObjects: true }).map((point) => (
              <li key={point}>{point}</li>
            ))}
          </ul>
        </div>
      )}
    </div>
  );
}
