/** Who lives in the office: a model file for each, and for each agent always the same one. */
export const DEFAULT_OFFICE_CHARACTER_PROFILE_ID = "humanoid-model-4";
export const OFFICE_CHARACTER_PROFILE_IDS: readonly string[] = [
  ...[1, 2, 3, 4, 5].map((index) => `humanoid-model-${index}`),
  ...["adventurer", "beach", "casual", "casual2", "farmer", "punk", "suit", "swat", "worker"].map(
    (name) => `modular-${name}`,
  ),
];
/** In whose clothes somebody is seen when the own ones can't be had. */
const relatives: Readonly<Record<string, string>> = Object.fromEntries(
  (
    [
      ["humanoid-model-1", "humanoid-model-5"],
      ["humanoid-model-2", "humanoid-model-3"],
      ["modular-casual", "modular-casual2"],
      ["modular-beach", "modular-punk"],
      ["modular-farmer", "modular-worker"],
      ["modular-adventurer", "modular-swat"],
    ] as const
  ).flatMap(([one, other]) => [
    [one, other],
    [other, one],
  ]),
);
/** The figures to try for somebody, one after the other. */
export function officeCharacterCandidates(profileId: string): string[] {
  const known = profileId === "zombie" || OFFICE_CHARACTER_PROFILE_IDS.includes(profileId) ? [profileId] : [];
  return [...new Set([...known, relatives[profileId] ?? [], DEFAULT_OFFICE_CHARACTER_PROFILE_ID].flat())];
}

function fnv1a(text: string): number {
  let hash = 0x811c9dc5;
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193) >>> 0;
  return hash;
}
/** The profile that answers loudest to the agent's name: one more in the list changes only those who get it. */
export const officeCharacterProfileForSelection = (
  agentId: string,
  profileIds = OFFICE_CHARACTER_PROFILE_IDS,
): string =>
  profileIds.reduce((best, id) => {
    const [score, most] = [fnv1a(`${agentId}:${id}`), fnv1a(`${agentId}:${best}`)];
    return score > most || (score === most && id < best) ? id : best;
  });
/** The same for a whole team, in the order in which it has grown: nobody looks like a colleague as long as there are others. */
export function officeCharacterProfilesForTeam(agentIds: readonly string[]): ReadonlyMap<string, string> {
  let free = OFFICE_CHARACTER_PROFILE_IDS;
  return new Map(
    agentIds.map((agentId) => {
      if (!free.length) free = OFFICE_CHARACTER_PROFILE_IDS;
      const own = officeCharacterProfileForSelection(agentId, free);
      free = free.filter((id) => id !== own);
      return [agentId, own];
    }),
  );
}
export const officeCharacterModelPath = (profileId: string): string => `models/agent-office/${profileId}.glb`;
