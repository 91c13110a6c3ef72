import { Sparkles, X } from "lucide-react";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { composerSkills, useChosenSkills, useSkillCreation } from "./use-composer-skills.ts";

/** The skills that go with the next message. */
export function SkillChips({ draftKey }: { draftKey: string | undefined }) {
  const { t } = useTranslation("chat");
  const skills = useChosenSkills(draftKey);
  const isCreation = useSkillCreation(draftKey);
  if (skills.length === 0 && !isCreation) return null;
  return (
    <ul aria-label={t("capabilities.skills.title")} className="flex flex-wrap gap-1.5 px-2 pb-2.5">
      {isCreation && (
        <SkillChip name={t("capabilities.skills.create")} onRemove={() => composerSkills.create(draftKey, false)} />
      )}
      {skills.map(({ slug, name }) => (
        <SkillChip key={slug} name={name} onRemove={() => composerSkills.remove(draftKey, slug)} />
      ))}
    </ul>
  );
}

function SkillChip({ name, onRemove }: { name: string; onRemove: () => void }) {
  const { t } = useTranslation("chat");
  return (
    <li className="flex h-7 max-w-60 items-center gap-1.5 rounded-control bg-brand-soft pr-1 pl-2.5 text-footnote font-medium text-accent">
      <Sparkles className="size-3.5 shrink-0" strokeWidth={1.75} aria-hidden />
      <span className="truncate">{name}</span>
      <IconTooltipButton
        label={t("capabilities.skills.remove", { name })}
        className="grid size-5 shrink-0 cursor-pointer place-items-center rounded-chip hover:bg-fill-active"
        onClick={onRemove}
      >
        <X className="size-3.5" strokeWidth={1.75} aria-hidden />
      </IconTooltipButton>
    </li>
  );
}
