import { useEffect, useState } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { rowsOfAgent } from "#src/services/connectors/policies/agent-rows.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { loadConnectorPolicyFreshnessSources } from "#src/stores/connectors/sources.ts";
import { currentConnectorAccountUsageView } from "#src/stores/connectors/usage.ts";
import { communitySkillsForAgent } from "#src/components/workspace/chat/composer/capabilities/visible-skills.ts";
import { readLocalSkills } from "#src/stores/workspace/agent-skills.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { boundedText } from "../jobs/bounded-text.ts";

export interface OfficeAgentNames {
  names: readonly string[];
  status: "loading" | "ready" | "unavailable";
}
const NAME_LIMIT = 64;
const MOST_NAMES = 64;

/** Each name once, short enough for a line. */
export const uniqueNames = (values: readonly string[]): string[] =>
  [...new Set(values.flatMap((value) => boundedText(value, NAME_LIMIT) ?? []))].slice(0, MOST_NAMES);

async function skillsOf(client: LocalServerClient | undefined, agentId: string): Promise<string[]> {
  if (!client) throw new Error("no device is connected");
  const { items } = await client.getLocalSkillsInventory();
  // Whether the connectors are on that a skill needs is a matter of each chat.
  const skills = readLocalSkills(items).map(({ connector_visibility: _rule, ...skill }) => skill);
  return communitySkillsForAgent(skills, agentId).map(({ display_name: shown, name, slug }) => shown || name || slug);
}
async function connectorsOf(_client: unknown, agentId: string): Promise<string[]> {
  const sources = await loadConnectorPolicyFreshnessSources(agentId);
  if (!sources.hasAnyData) throw new Error("nothing is known of connectors");
  const rows = rowsOfAgent(sources, currentConnectorAccountUsageView());
  return rows.filter(({ enabled }) => enabled).map(({ name }) => name);
}

/** Names for one agent of one device. Those of another are never shown. */
function useNames(
  agentId: string,
  client: LocalServerClient | undefined,
  load: (client: LocalServerClient | undefined, agentId: string) => Promise<string[]>,
): OfficeAgentNames {
  const deviceSn = client?.deviceSn;
  const [known, setKnown] = useState<{ agentId: string; deviceSn: string | undefined; names: OfficeAgentNames }>();
  useEffect(() => {
    const { isOver, end } = ownLife();
    const keep = (names: OfficeAgentNames) => !isOver() && setKnown({ agentId, deviceSn, names });
    load(client, agentId).then(
      (names) => keep({ names: uniqueNames(names), status: "ready" }),
      () => keep({ names: [], status: "unavailable" }),
    );
    return end;
  }, [agentId, deviceSn, client, load]);
  return known?.agentId === agentId && known.deviceSn === deviceSn ? known.names : { names: [], status: "loading" };
}

/** What an agent can use: its skills on the device, and the connectors that the user lets it have. */
export function useOfficeAgentCapabilityInventory(agentId: string) {
  const client = useStandingLocalServerClient();
  return { skills: useNames(agentId, client, skillsOf), connectors: useNames(agentId, client, connectorsOf) };
}
