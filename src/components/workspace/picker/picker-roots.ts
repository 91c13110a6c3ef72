import { FileType, NasSpaceType } from "#shared/device-files.ts";
import type { NasSpace } from "#src/services/local-server/index.ts";
import { inferFileType } from "#src/utils/device-files/kinds.ts";

export const ROOT_CATEGORY_ORDER = ["user", "agent"] as const;
export type PickerCategory = (typeof ROOT_CATEGORY_ORDER)[number];
export type PickerRoot = { key: string; category: PickerCategory; label: string; path: string; agentId?: string };
type Labels = Record<PickerCategory, string>;

const NAS_USER_ROOT = "/volume1/data";
const NAS_AGENT_ROOT_BASE = "/volume1/agents/orvell";

/** Where files usually lie, for when the device can't say it. */
export const getRoots = (currentAgentId: string | null, labels: Labels): PickerRoot[] => [
  { key: "user", category: "user", label: labels.user, path: NAS_USER_ROOT },
  ...(currentAgentId
    ? [
        {
          key: "agent",
          category: "agent" as const,
          label: labels.agent,
          path: `${NAS_AGENT_ROOT_BASE}/${currentAgentId}`,
          agentId: currentAgentId,
        },
      ]
    : []),
];

const expandRoots = (spaces: readonly NasSpace[], labels: Labels): PickerRoot[] =>
  spaces.flatMap(({ type, path, name, agent_id: agentId }): PickerRoot[] => {
    if (!path) return [];
    if (type === NasSpaceType.User)
      return [{ key: `user:${path}`, category: "user", label: name || labels.user, path }];
    if (type !== NasSpaceType.Agent) return [];
    return [
      { key: `agent:${path}`, category: "agent", label: name || labels.agent, path, ...(agentId && { agentId }) },
    ];
  });

type Input = {
  spaces: readonly NasSpace[];
  spacesError: unknown;
  spacesLoading: boolean;
  currentAgentId: string | null;
  labels: Labels;
};

/** The user's own files, and those of the agent that is talked with. */
export function resolvePickerRoots({
  spaces,
  spacesError,
  spacesLoading,
  currentAgentId,
  labels,
}: Input): PickerRoot[] {
  const roots = expandRoots(spaces, labels).filter(
    ({ category, agentId }) => category !== "agent" || currentAgentId === null || agentId === currentAgentId,
  );
  const hasFailed = spacesError !== undefined && spacesError !== null && !spacesLoading;
  return roots.length > 0 || !hasFailed ? roots : getRoots(currentAgentId, labels);
}

export const FACETS = [
  { id: "image", backendTypes: [FileType.Image] },
  { id: "video", backendTypes: [FileType.Video] },
  { id: "audio", backendTypes: [FileType.Audio] },
  { id: "document", backendTypes: [FileType.Document] },
] as const;
export type PickerFacetId = (typeof FACETS)[number]["id"];

export const getFacet = (id: PickerFacetId | undefined) => FACETS.find((one) => one.id === id);

/** Told by the name alone. */
export function matchesFacet(fileName: string, id: PickerFacetId | undefined): boolean {
  const types: readonly number[] | undefined = getFacet(id)?.backendTypes;
  return !types || types.includes(inferFileType(fileName));
}
