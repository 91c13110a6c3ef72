import { dedupeTrevantRows } from "#src/components/workspace/chat/composer/capabilities/visible-skills.ts";
import {
  isLocalSkillEnabledForAgent,
  isLocalSkillVisibleForAgent,
  type LocalSkill,
  profileRefForAgent,
} from "#src/stores/workspace/agent-skills.ts";
import { compareNames } from "#src/utils/name-order.ts";
import { searchable } from "#src/utils/search-words.ts";

/** Where a skill comes from, in the order of the page. Each is a section of those without a category. */
const ORIGINS = ["hub", "local", "external", "pending", "other", "builtIn"] as const;
export type SkillOrigin = (typeof ORIGINS)[number];

const originOfState: Readonly<Record<string, SkillOrigin>> = {
  trevant_managed: "hub",
  profile_local: "local",
  external: "external",
  orvell_pending: "pending",
  bundled: "builtIn",
  preset: "builtIn",
};

/** A skill as one agent has it. */
export type AgentSkill = {
  id: string;
  slug: string;
  name: string;
  description: string;
  category: string;
  capabilities: readonly string[];
  icon: string | undefined;
  coverUrl: string | undefined;
  origin: SkillOrigin;
  /** Comes with the device, as a suggestion of what the agent can be asked for. */
  isPreset: boolean;
  enabled: boolean;
  canToggle: boolean;
};

export function mapToAgentSkill(item: LocalSkill, agentId: string): AgentSkill {
  const origin = originOfState[item.state] ?? "other";
  return {
    id: item.local_skill_id,
    slug: item.slug || item.name,
    name: item.display_name || item.name || item.slug,
    description: item.description || item.path,
    category: item.category.trim(),
    capabilities: item.capabilities,
    icon: item.icon,
    coverUrl: item.cover_url,
    origin,
    isPreset: item.state === "preset",
    enabled: isLocalSkillEnabledForAgent(item, agentId),
    canToggle: (origin === "hub" || origin === "local") && !item.missing,
  };
}

/** The skills that an agent has, each once. Another agent's copy never hides that one is off here. */
export const skillsOfAgent = (items: readonly LocalSkill[], agentId: string): AgentSkill[] =>
  dedupeTrevantRows(
    items.filter((item) => isLocalSkillVisibleForAgent(item, agentId)),
    profileRefForAgent(agentId),
  ).map((item) => mapToAgentSkill(item, agentId));

export function filterSkillsByQuery(skills: readonly AgentSkill[], query: string): readonly AgentSkill[] {
  const wanted = searchable(query);
  if (!wanted) return skills;
  return skills.filter(({ name, description, category, capabilities }) =>
    searchable([name, description, category, ...capabilities].join(" ")).includes(wanted),
  );
}

export type SkillGroup = { category: string; origin: SkillOrigin; skills: readonly AgentSkill[] };

/** Sections by category; those without one stand by their origin, and what is built in comes last. */
export function groupSkills(skills: readonly AgentSkill[]): SkillGroup[] {
  const keyOf = ({ category, origin }: AgentSkill) => (origin === "builtIn" || !category ? origin : `=${category}`);
  return [...Map.groupBy(skills, keyOf)]
    .map(([key, members]) => ({
      category: key.startsWith("=") ? key.slice(1) : "",
      origin: members[0]!.origin,
      skills: members,
    }))
    .toSorted(
      (one, other) =>
        Number(!one.category) - Number(!other.category) ||
        compareNames(one.category, other.category) ||
        ORIGINS.indexOf(one.origin) - ORIGINS.indexOf(other.origin),
    );
}
