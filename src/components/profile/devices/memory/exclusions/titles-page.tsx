import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { Input } from "#src/components/ui/input.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/memory.ts";
import { LeftOut } from "./left-out.tsx";
import { useExclusions } from "./use-exclusions.ts";

/** Windows that are never noted, by words in their titles. */
export function ExcludedTitlesPage() {
  const { t } = useTranslation("memory");
  const { lists, hasFailed, retry, add, remove, switchGroup } = useExclusions();
  const [word, setWord] = useState("");
  if (hasFailed) return <DataUnavailableState availability="error" onAction={retry} />;
  if (!lists) return <SkeletonText lines={4} />;
  const keep = async () => {
    // Several words at once would be looked for as one, and never found.
    const words = word.split(/[,，、;；]/).filter((one) => one.trim());
    // The next word can be typed at once. What couldn't be added comes back before it.
    setWord("");
    while (words[0] && (await add("title", words[0].trim()))) words.shift();
    if (words.length) setWord((typed) => [...words, ...(typed.trim() ? [typed] : [])].join(",").trim());
  };
  return (
    <SubViewLayout>
      <form
        className="flex gap-2"
        onSubmit={(event) => {
          event.preventDefault();
          void keep();
        }}
      >
        <Input
          compact
          maxLength={200}
          aria-label={t("exclusions.word")}
          placeholder={t("exclusions.word")}
          value={word}
          onChange={(event) => setWord(event.target.value)}
        />
        <Button type="submit" variant="outline" size="sm" disabled={!word.trim()}>
          {t("exclusions.addWord")}
        </Button>
      </form>
      <LeftOut
        title={t("exclusions.titlesOn")}
        text={t("exclusions.titlesOnText")}
        isOn={lists.titleTermsEnabled}
        onSwitch={(isOn) => void switchGroup("title", isOn)}
        items={lists.titleTerms.map((term) => ({
          value: term,
          label: term,
          removeLabel: t("exclusions.removeTitle", { word: term }),
        }))}
        onRemove={(term) => void remove("title", term)}
        always={{ label: t("exclusions.alwaysTitles"), names: lists.forcedTitleTerms }}
      />
    </SubViewLayout>
  );
}
