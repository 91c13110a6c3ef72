import { NasSpaceType } from "#shared/device-files.ts";
import { AGENT_ROOTS, cleanRootLabel, DEFAULT_AGENTS_LABEL, DEFAULT_MY_FILES_LABEL, USER_ROOTS } from "./labels.ts";
import { normalizeTaskPath, stripRoot } from "./paths.ts";

/** What a path needs to know of the spaces that a device lists. */
export type PlacedSpace = {
  type: number;
  path?: string | undefined;
  name?: string | undefined;
  agent_id?: string | undefined;
};
type Spaces = readonly PlacedSpace[] | undefined;

export type SpaceLabels = {
  /** The user's words for the own files, the home of all agents, and disks that were plugged in. */
  myFilesLabel?: string | undefined;
  agentsLabel?: string | undefined;
  externalLabel?: string | undefined;
};

const below = (label: string, rest: string): string => (rest ? `${label}/${rest}` : label);

/** The first of the roots that holds the path, with what lies below it. */
function holderOf<Root extends { path?: string | undefined }>(path: string, roots: readonly Root[]) {
  for (const root of roots) {
    const at = normalizeTaskPath(root.path);
    const rest = at ? stripRoot(path, at) : null;
    if (rest !== null) return { root, rest };
  }
  return undefined;
}

const innermostFirst = (spaces: Spaces, type: number): PlacedSpace[] =>
  (spaces ?? [])
    .filter((space) => space.type === type && space.path)
    .toSorted((one, other) => (other.path?.length ?? 0) - (one.path?.length ?? 0));

/** A path of the user's own files as the user knows it; any other stays as it is. */
export function formatUserFileDisplayPath(rawPath: string, spaces: Spaces, myFilesLabel?: string): string {
  const path = normalizeTaskPath(rawPath);
  if (!path) return "-";
  const own = spaces?.find((space) => space.type === NasSpaceType.User && space.path);
  const found = holderOf(path, [...(own ? [own] : []), ...USER_ROOTS.map((root) => ({ path: root }))]);
  return found ? below(`/${cleanRootLabel(myFilesLabel, DEFAULT_MY_FILES_LABEL)}`, found.rest) : path;
}

/** A path of the device as the user knows it. Only for showing: it can't be turned back. */
export function formatNasFileDisplayPath(rawPath: string, spaces: Spaces, labels: SpaceLabels = {}): string {
  const path = normalizeTaskPath(rawPath);
  const own = formatUserFileDisplayPath(rawPath, spaces, labels.myFilesLabel);
  if (own !== path) return own;

  const agentsLabel = `/${cleanRootLabel(labels.agentsLabel, DEFAULT_AGENTS_LABEL)}`;
  const agents = innermostFirst(spaces, NasSpaceType.Agent);
  const home = holderOf(path, agents);
  if (home) {
    const { agent_id: id, name } = home.root;
    return below(below(agentsLabel, id ? name?.trim() || id.trim() : ""), home.rest);
  }
  const older = holderOf(
    path,
    AGENT_ROOTS.map((root) => ({ path: root })),
  );
  if (older) {
    const [id = "", ...others] = older.rest.split("/");
    const agent = agents.find(({ agent_id }) => agent_id === id);
    return below(agentsLabel, [agent?.name?.trim() || id, ...others].join("/"));
  }
  const disk = labels.externalLabel ? holderOf(path, innermostFirst(spaces, NasSpaceType.External)) : undefined;
  return disk ? below(`/${cleanRootLabel(labels.externalLabel, "")}`, disk.rest) : path;
}

export const formatTaskDisplayPath = formatNasFileDisplayPath;
