import type { ConnectorsOfChat } from "#src/services/connectors/policies/agent-rows.ts";
import { isDeviceLocal } from "#src/services/connectors/policies/chat-rows.ts";
import type { ChatConnectorOverride } from "#src/services/local-server/index.ts";
import {
  isCommunitySkillCandidateForAgent,
  isLocalSkillEnabledForAgent,
  isLocalSkillVisibleForAgent,
  type LocalSkill,
  profileRefForAgent,
} from "#src/stores/workspace/agent-skills.ts";

/** Whether the agent may use a connector at all. */
export type ConnectorPolicy = { provider_id: string; target_kind?: string; target_id?: string; enabled: boolean };
type Overrides = readonly ChatConnectorOverride[];
type Policies = readonly ConnectorPolicy[] | undefined;
type Target = { target_kind: string; target_id: string };

const SOFTWARE = ["app", "custom_api", "custom_mcp"];

const keyOf = (kind: string, id: string) => `${kind}:${id}`;
const policyTarget = ({ provider_id, target_kind = "app", target_id = provider_id }: ConnectorPolicy): Target => ({
  target_kind,
  target_id,
});

export function connectorOverrideKey(override: ChatConnectorOverride): string {
  if (!("target_id" in override)) return keyOf("app", override.provider);
  return keyOf(override.target_kind, override.target_id);
}

/**
 * Whether a connector counts as on in a chat. With an explicit selection only what was switched on is on, but for
 * what runs on the device itself; else everything that wasn't switched off. `policies` are undefined until they are
 * known.
 */
export function connectorPolicyTargetEnabled(
  target: Target,
  policies: Policies,
  overrides: Overrides,
  softwareSelectionExplicit: boolean,
  deviceLocalProviderIds: readonly string[] = [],
): boolean {
  const choices = new Map(overrides.map((override) => [connectorOverrideKey(override), override.enabled]));
  if (choices.get(keyOf(target.target_kind, target.target_id)) === false) return false;
  return (policies ?? []).some((policy) => {
    const { target_kind: kind, target_id: id } = policyTarget(policy);
    if (!policy.enabled || kind !== target.target_kind || !["*", id].includes(target.target_id)) return false;
    const choice = choices.get(keyOf(kind, id));
    const isLocal = kind === "app" && deviceLocalProviderIds.includes(id);
    return softwareSelectionExplicit && SOFTWARE.includes(kind) && !isLocal ? choice === true : choice !== false;
  });
}

/** A skill may be of use only together with certain connectors. */
export function connectorVisibilityAllows(
  { connector_visibility: rule }: Pick<LocalSkill, "connector_visibility">,
  policies: Policies,
  ...selection: [overrides: Overrides, softwareSelectionExplicit: boolean, deviceLocalProviderIds?: readonly string[]]
): boolean {
  if (!rule || rule.targets.length === 0) return true;
  if (!policies) return false;
  const isOn = (target: Target) => connectorPolicyTargetEnabled(target, policies, ...selection);
  return rule.mode === "all_enabled" ? rule.targets.every(isOn) : rule.targets.some(isOn);
}

export const isLocalSkillVisibleForChat = (
  skill: LocalSkill,
  agentId: string,
  overrides: Overrides,
  policies: Policies,
  softwareSelectionExplicit: boolean,
  deviceLocalProviderIds?: readonly string[],
): boolean =>
  isLocalSkillVisibleForAgent(skill, agentId) &&
  connectorVisibilityAllows(skill, policies, overrides, softwareSelectionExplicit, deviceLocalProviderIds);

/** Names one skill in all its copies; empty for one that can't be told from others. */
export function localSkillInventoryKey(skill: LocalSkill): string {
  const { state, sidecar, slug, name, source_ref, local_skill_id } = skill;
  if (state === "trevant_managed" && sidecar?.hub_skill_id) return `hub:${sidecar.hub_skill_id}`;
  const builtIn = state === "bundled" && (slug || name || source_ref);
  if (builtIn) return `bundled:${builtIn}`;
  return local_skill_id && `local:${local_skill_id}`;
}

/** Each skill once; the agent's own copy stands for the others. */
export function dedupeTrevantRows(items: readonly LocalSkill[], activeProfileRef: string): LocalSkill[] {
  const kept = new Map<string, LocalSkill>();
  for (const skill of items) {
    const key = localSkillInventoryKey(skill);
    const before = kept.get(key);
    const isOwn = skill.profile_ref === activeProfileRef && before?.profile_ref !== activeProfileRef;
    if (key && (!before || isOwn)) kept.set(key, skill);
  }
  return [...kept.values()];
}

/**
 * The skills that a chat offers. Whether one is switched on is asked last: else another agent's copy would stand in for
 * the one that the user has switched off here.
 */
export function communitySkillsForAgent(
  items: readonly LocalSkill[],
  agentId: string,
  overrides: Overrides = [],
  policies?: Policies,
  softwareSelectionExplicit = false,
  deviceLocalProviderIds: readonly string[] = [],
): LocalSkill[] {
  const selection = [overrides, policies, softwareSelectionExplicit, deviceLocalProviderIds] as const;
  const visible = items.filter(
    (skill) => isCommunitySkillCandidateForAgent(skill) && isLocalSkillVisibleForChat(skill, agentId, ...selection),
  );
  return dedupeTrevantRows(visible, profileRefForAgent(agentId)).filter((skill) =>
    isLocalSkillEnabledForAgent(skill, agentId),
  );
}

/** The same for a chat with its connectors, undefined until they are known, and the user's choice among them. */
export function skillsOfChat(
  items: readonly LocalSkill[],
  agentId: string,
  connectors: ConnectorsOfChat | undefined,
  choice: Overrides | undefined,
): LocalSkill[] {
  const policies = connectors?.rows.map(({ id, providerId, targetKind, targetId }) => ({
    provider_id: providerId,
    target_kind: targetKind,
    target_id: targetId,
    enabled: !connectors.inTheWay.has(id),
  }));
  const locals = connectors?.rows.filter(({ provider }) => isDeviceLocal(provider)).map(({ id }) => id);
  return communitySkillsForAgent(items, agentId, choice, policies, choice !== undefined, locals);
}
