import type { DeviceAgent, LocalServerClient } from "#src/services/local-server/index.ts";
import { firstCharacter } from "#src/utils/characters.ts";

/** An agent of a device. */
export type Agent = {
  id: string;
  name: string;
  /** The address of a picture, or the first letter of the name. */
  avatar: string;
  description: string;
  capabilities: readonly string[];
  createdAt: string;
  deviceSn?: string;
  isMain: boolean;
  status: string;
  /** Set when the agent was installed from a shared template. */
  clonePackageId?: string;
  cloneReleaseId?: string;
  /** How its template's own set-up went. */
  bootstrapStatus?: string;
  bootstrapError?: string;
};

const MAIN_AGENT_ID = "main";
const ONBOARDING_AGENT_ID = "onboarding";

export const isMainAgentId = (id: string): boolean => id === MAIN_AGENT_ID;

/** The guide of the first steps works behind the scenes; lists leave it out. */
export const isOnboardingSystemAgent = ({ id }: { id: string }): boolean => id === ONBOARDING_AGENT_ID;

/** A device may know its agents by their ids alone. */
export function resolveAgentDisplayName(id: string, name = ""): string {
  const given = name.trim();
  if (given && given !== id) return given;
  return isMainAgentId(id) ? "Tolv" : given || "Agent";
}

export const agentLetterAvatar = (name: string): string => firstCharacter(name.trim()).toLocaleUpperCase();

export function toAgentFromLocal(
  row: Pick<DeviceAgent, "id" | "name"> & Partial<DeviceAgent>,
  client?: Pick<LocalServerClient, "resolveAgentAvatarUrl">,
  deviceSn?: string,
): Agent {
  const { id, avatar_url, created_at = "", description = "" } = row;
  const name = resolveAgentDisplayName(id, row.name);
  return {
    id,
    name,
    avatar: avatar_url && client ? client.resolveAgentAvatarUrl(avatar_url) : agentLetterAvatar(name),
    description: description.trim(),
    capabilities: [],
    createdAt: created_at,
    isMain: isMainAgentId(id),
    status: "idle",
    ...(deviceSn !== undefined && { deviceSn }),
    ...(row.clone_package_id !== undefined && { clonePackageId: row.clone_package_id }),
    ...(row.clone_release_id !== undefined && { cloneReleaseId: row.clone_release_id }),
    ...(row.bootstrap_status !== undefined && { bootstrapStatus: row.bootstrap_status }),
    ...(row.bootstrap_error !== undefined && { bootstrapError: row.bootstrap_error }),
  };
}

/** The agent that a new chat belongs to. */
export const resolveLandingAgent = <A extends { isMain: boolean }>(agents: readonly A[]): A | undefined =>
  agents.find(({ isMain }) => isMain) ?? agents[0];

export const defaultAgentId = (agents: readonly Agent[]): string | null => resolveLandingAgent(agents)?.id ?? null;

/** The wished agent while there is one, else the default. */
export const currentAmong = (agents: readonly Agent[], wished: string | null): string | null =>
  agents.some(({ id }) => id === wished) ? wished : defaultAgentId(agents);
