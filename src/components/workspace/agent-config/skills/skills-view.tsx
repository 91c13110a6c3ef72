import { ChevronDown, ChevronRight, Puzzle, SearchX } from "lucide-react";
import { useState } from "react";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { SearchField } from "#src/components/ui/search-field.tsx";
import { InfoPanel } from "#src/components/ui/settings/rows.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { useSkillInventory } from "#src/components/workspace/chat/composer/capabilities/use-capabilities.ts";
import { useTranslation } from "#src/i18n/agent.ts";
import { deviceFailureText } from "#src/services/local-server/index.ts";
import { type AgentPlace, clientOf } from "#src/stores/agent-texts/index.ts";
import { profileRefForAgent } from "#src/stores/workspace/agent-skills.ts";
import { markAgentNewSession } from "#src/utils/storage/skill-install-mark.ts";
import { AgentPage } from "../frame/agent-page.tsx";
import { type AgentSkill, filterSkillsByQuery, groupSkills, type SkillGroup, skillsOfAgent } from "./agent-skill.ts";
import { SkillDetail } from "./skill-detail.tsx";
import { SkillIcon } from "./skill-icon.tsx";

/** What the agent has learnt to do. A switch holds for this agent alone. */
export function SkillsView({ place }: { place: AgentPlace }) {
  const { t } = useTranslation("agent");
  const { agentId } = place;
  const { value: items, hasFailed, retry, refresh } = useSkillInventory();
  const [query, setQuery] = useState("");
  const [openId, setOpenId] = useState<string>();
  const [running, setRunning] = useState<readonly string[]>([]);
  const [error, setError] = useState("");
  const skills = items && skillsOfAgent(items, agentId);

  const toggleSkill = async ({ id, enabled, canToggle }: AgentSkill) => {
    if (!canToggle || running.includes(id)) return;
    setError("");
    setRunning((ids) => [...ids, id]);
    const profiles = { profile_refs: [profileRefForAgent(agentId)] };
    try {
      const client = clientOf(place);
      await (enabled ? client.disableLocalSkill(id, profiles) : client.enableLocalSkill(id, profiles));
      if (!enabled) markAgentNewSession(agentId);
    } catch (failure) {
      console.warn("[agents] a skill couldn't be switched:", failure);
      setError(deviceFailureText(failure) ?? t("skills.actionFailed"));
    }
    // What the device has by now counts, also when an answer was lost.
    await refresh();
    setRunning((ids) => ids.filter((one) => one !== id));
  };
  const opened = skills?.find(({ id }) => id === openId);
  if (opened) return <SkillDetail skill={opened} place={place} onBack={() => setOpenId(undefined)} />;
  const found = skills && filterSkillsByQuery(skills, query);
  return (
    <AgentPage
      title={t("nav.SKILLS")}
      actions={
        skills?.length ? (
          <SearchField
            value={query}
            placeholder={t("skills.search")}
            ariaLabel={t("skills.searchLabel")}
            className="w-45"
            onValueChange={setQuery}
          />
        ) : undefined
      }
    >
      {error && (
        <p role="alert" className="mb-3 text-footnote text-error">
          {error}
        </p>
      )}
      {hasFailed ? (
        <DataUnavailableState availability="error" onAction={retry} />
      ) : !found ? (
        <SkeletonText lines={6} className="pt-3" />
      ) : found.length === 0 ? (
        <EmptyState icon={query ? SearchX : Puzzle} title={t(query ? "skills.notFound" : "skills.none")} />
      ) : (
        <div className="grid gap-5">
          {found.some(({ isPreset }) => isPreset) && (
            <section>
              <h3 className="mb-2 text-footnote font-medium text-secondary">{t("skills.suggestions")}</h3>
              <ul className="-mx-4 grid grid-cols-2 gap-2.5 max-md:grid-cols-1">
                {found
                  .filter(({ isPreset }) => isPreset)
                  .map((skill) => (
                    <li key={skill.id} className="min-w-0">
                      <SkillPresetCard skill={skill} onClick={() => setOpenId(skill.id)} />
                    </li>
                  ))}
              </ul>
            </section>
          )}
          {groupSkills(found.filter(({ isPreset }) => !isPreset)).map((group) => (
            <SkillSection
              key={`${group.category} ${group.origin}`}
              group={group}
              isSearch={query.trim() !== ""}
              running={running}
              onToggle={(skill) => void toggleSkill(skill)}
              onOpen={({ id }) => setOpenId(id)}
            />
          ))}
        </div>
      )}
    </AgentPage>
  );
}

type SkillSectionProps = {
  group: SkillGroup;
  /** What was searched for is never folded away. */
  isSearch: boolean;
  running: readonly string[];
  onToggle: (skill: AgentSkill) => void;
  onOpen: (skill: AgentSkill) => void;
};

function SkillSection({ group, isSearch, running, onToggle, onOpen }: SkillSectionProps) {
  const { t } = useTranslation("agent");
  const { category, origin, skills } = group;
  const [isUnfolded, setUnfolded] = useState(category !== "" || origin !== "builtIn");
  const expanded = isUnfolded || isSearch;
  const Chevron = expanded ? ChevronDown : ChevronRight;
  return (
    <section>
      <h3 className="mb-2">
        <button
          type="button"
          aria-expanded={expanded}
          disabled={isSearch}
          className="flex max-w-full cursor-pointer items-center gap-2 rounded-sm text-footnote font-medium text-secondary hover:text-primary disabled:cursor-default disabled:hover:text-secondary"
          onClick={() => setUnfolded(!isUnfolded)}
        >
          <Chevron aria-hidden className="size-3.5 shrink-0 text-rest" />
          <span className="truncate">{category || t(`skills.origin.${origin}`)}</span>
          <span className="tabular-nums">{skills.length}</span>
        </button>
      </h3>
      {expanded && (
        <InfoPanel>
          {skills.map((skill) => (
            <SkillCard
              key={skill.id}
              skill={skill}
              busy={running.includes(skill.id)}
              onToggle={() => onToggle(skill)}
              onClick={() => onOpen(skill)}
            />
          ))}
        </InfoPanel>
      )}
    </section>
  );
}

function SkillPresetCard({ skill, onClick }: { skill: AgentSkill; onClick: () => void }) {
  return (
    <button
      type="button"
      className="flex size-full cursor-pointer items-center gap-3.5 rounded-card border border-line-strong px-[15px] py-3 text-left transition-colors hover:bg-fill"
      onClick={onClick}
    >
      <SkillIcon {...skill} />
      <span className="min-w-0">
        <span title={skill.name} className="block truncate text-small font-medium">
          <bdi>{skill.name}</bdi>
        </span>
        <span dir="auto" className="line-clamp-2 text-footnote wrap-anywhere text-tertiary">
          {skill.description}
        </span>
      </span>
    </button>
  );
}

type SkillCardProps = { skill: AgentSkill; busy: boolean; onToggle: () => void; onClick: () => void };

function SkillCard({ skill, busy, onToggle, onClick }: SkillCardProps) {
  const { t } = useTranslation("agent");
  const { name, description, origin, enabled, canToggle } = skill;
  const isManagedElsewhere = !canToggle && origin !== "hub" && origin !== "local";
  return (
    <div className="relative flex min-h-16 items-center gap-3.5 border-b border-line py-2.5 last:border-b-0">
      <SkillIcon {...skill} />
      <div className="min-w-0 flex-1">
        <button
          type="button"
          title={name}
          // The whole row opens the skill.
          className="block max-w-full cursor-pointer truncate rounded-sm text-left text-small font-medium after:absolute after:inset-0"
          onClick={onClick}
        >
          <bdi>{name}</bdi>
        </button>
        <p dir="auto" className="line-clamp-2 text-left text-footnote wrap-anywhere text-tertiary">
          {description}
        </p>
      </div>
      {origin !== "builtIn" && (
        <div className="relative z-1 shrink-0">
          {isManagedElsewhere ? (
            <span title={t("skills.externallyManagedHint")} className="text-footnote text-secondary">
              {t(origin === "pending" ? "skills.waiting" : enabled ? "skills.enabledStatus" : "skills.disabledStatus")}
            </span>
          ) : (
            <Switch
              ariaLabel={name}
              checked={enabled}
              disabled={!canToggle}
              loading={busy}
              onCheckedChange={onToggle}
            />
          )}
        </div>
      )}
    </div>
  );
}
