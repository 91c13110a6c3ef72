import { Check, Plus } from "lucide-react";
import type { KeyboardEvent, Ref } from "react";
import { useTranslation } from "#src/i18n/chat.ts";
import { getComposerText, setComposerText } from "../composer-text.ts";
import { CapabilityPanel, CapabilityRow } from "./capability-menu.tsx";
import { PanelState } from "./panel-state.tsx";
import type { Capabilities } from "./use-capabilities.ts";
import { composerSkills, MOST_SKILLS, useChosenSkills } from "./use-composer-skills.ts";

type SkillsPanelProps = {
  panelRef: Ref<HTMLElement>;
  capabilities: Capabilities;
  draftKey: string | undefined;
  onKeyDown: (event: KeyboardEvent) => void;
  onDone: () => void;
};

export function SkillsPanel({ panelRef, capabilities, draftKey, onKeyDown, onDone }: SkillsPanelProps) {
  const { t } = useTranslation("chat");
  const chosen = useChosenSkills(draftKey);
  const { value: skills } = capabilities.skills;
  const create = () => {
    // What is written already stays as it is; the message then begins with the request when it leaves.
    if (getComposerText(draftKey).trim() === "") setComposerText(draftKey, t("inputBar.skillCreatorPrompt"));
    else if (!composerSkills.create(draftKey)) return;
    onDone();
  };
  return (
    <CapabilityPanel
      panelRef={panelRef}
      title={t("capabilities.skills.title")}
      onKeyDown={onKeyDown}
      footer={
        <button
          type="button"
          className="mt-1 flex h-9 w-full shrink-0 cursor-pointer items-center gap-3 rounded-control px-2.5 text-left text-small hover:bg-fill"
          onClick={create}
        >
          <Plus className="size-4 text-rest" strokeWidth={1.75} aria-hidden />
          {t("capabilities.skills.create")}
        </button>
      }
    >
      <PanelState {...capabilities.skills} empty={t("capabilities.skills.empty")} />
      {skills?.map((skill) => {
        const name = skill.display_name || skill.name;
        const isChosen = chosen.some(({ slug }) => slug === skill.slug);
        const toggle = () => {
          if (isChosen) composerSkills.remove(draftKey, skill.slug);
          else if (composerSkills.choose(draftKey, { slug: skill.slug, name })) onDone();
        };
        return (
          <CapabilityRow
            key={skill.local_skill_id}
            name={name}
            note={skill.description}
            checked={isChosen}
            disabled={!isChosen && chosen.length >= MOST_SKILLS}
            onClick={toggle}
          >
            {isChosen && <Check className="size-4 shrink-0 text-accent" strokeWidth={2} aria-hidden />}
          </CapabilityRow>
        );
      })}
    </CapabilityPanel>
  );
}
