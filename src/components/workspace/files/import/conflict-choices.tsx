import type { ConflictChoice } from "#shared/agent-context.ts";
import { Radio, RadioGroup } from "#src/components/ui/radio-group.tsx";
import { useTranslation } from "#src/i18n/content.ts";

type ConflictChoicesProps = {
  value: ConflictChoice;
  onChange: (value: ConflictChoice) => void;
  names: readonly string[];
};

const WAYS = [
  { value: "keep_both", label: "filesSettings.sameNameKeepBoth", note: "contextImport.conflict.keepBothNote" },
  { value: "overwrite", label: "filesSettings.sameNameOverwrite", note: "contextImport.conflict.overwriteWarning" },
  { value: "skip", label: "filesSettings.sameNameSkip", note: "contextImport.conflict.skipNote" },
] as const;

/** What happens with files that the device has with another content. */
export function ConflictChoices({ value, onChange, names }: ConflictChoicesProps) {
  const { t } = useTranslation("content");
  return (
    <>
      <ul className="mb-4 max-h-34 divide-y divide-line overflow-y-auto text-footnote">
        {names.map((name) => (
          <li key={name} dir="auto" className="py-1.5 wrap-anywhere">
            {name.split("/").at(-1)}
          </li>
        ))}
      </ul>
      <RadioGroup
        value={value}
        onChange={(chosen) => onChange(chosen as ConflictChoice)}
        ariaLabel={t("contextImport.conflict.desc")}
      >
        {WAYS.map((way) => (
          <Radio key={way.value} value={way.value} label={t(way.label)} description={t(way.note)} />
        ))}
      </RadioGroup>
    </>
  );
}
