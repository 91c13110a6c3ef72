import { filledText, list, optional, or, record, text, wholeList, type ReadBy } from "#shared/readers.ts";

const names = or(list(text(256)), [] as string[]);
const target = record({ target_kind: text(64), target_id: text(256) });

const localSkill = record({
  local_skill_id: or(text(512), ""),
  state: text(64),
  slug: or(text(256), ""),
  name: or(text(512), ""),
  display_name: or(text(512), ""),
  description: or(text(), ""),
  path: or(text(4096), ""),
  category: or(text(128), ""),
  capabilities: names,
  icon: optional(text(64)),
  cover_url: optional(text(8192)),
  source_ref: or(text(1024), ""),
  /** The agent whose copy this is. */
  profile_ref: or(text(256), ""),
  /** The agents that use it. */
  enabled_profile_refs: names,
  missing: or((value) => value === true || undefined, false),
  sidecar: optional(record({ hub_skill_id: optional(filledText(512)) })),
  /** Makes sense only together with these connectors. */
  connector_visibility: optional(record({ mode: text(64), targets: wholeList(target, 64) })),
});

/** A skill as the device lists it: once for every agent that has it. */
export type LocalSkill = ReadBy<typeof localSkill>;
export const readLocalSkills = (items: readonly unknown[]): LocalSkill[] => list(localSkill)(items) ?? [];

const BUILT_IN = ["bundled", "preset"];
const READY = [...BUILT_IN, "trevant_managed", "profile_local", "external"];

/** By this the device names an agent's own skills. */
export const profileRefForAgent = (agentId: string): string => agentId;

export const isCommunitySkillCandidateForAgent = ({ state, missing }: LocalSkill): boolean =>
  READY.includes(state) && !missing;

export const isLocalSkillVisibleForAgent = (skill: LocalSkill, agentId: string): boolean =>
  BUILT_IN.includes(skill.state) ||
  [skill.profile_ref, ...skill.enabled_profile_refs].includes(profileRefForAgent(agentId));

export const isLocalSkillEnabledForAgent = ({ enabled_profile_refs }: LocalSkill, agentId: string): boolean =>
  enabled_profile_refs.includes(profileRefForAgent(agentId));
