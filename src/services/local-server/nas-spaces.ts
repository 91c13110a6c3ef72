import { NasSpaceType } from "#shared/device-files.ts";
import { NAS_USER_ROOT } from "#src/constants/nas-paths.ts";
import type { NasSpace } from "./domains/files.ts";

type Spaces = readonly NasSpace[] | undefined;

/** With the fallback there is an answer before the device has listed its spaces. */
export const getUserSpacePath = (spaces: Spaces, { fallback = false } = {}): string | undefined =>
  spaces?.find(({ type }) => type === NasSpaceType.User)?.path ?? (fallback ? NAS_USER_ROOT : undefined);

export const getAgentSpacePath = (spaces: Spaces, agentId: string): string | undefined =>
  spaces?.find(({ type, agent_id }) => type === NasSpaceType.Agent && agent_id === agentId)?.path;

/** The external disk on which the path lies. */
export const getExternalSpacePath = (spaces: Spaces, path: string): string | undefined =>
  spaces?.find((space) => space.type === NasSpaceType.External && pathBelongsToRoot(path, space.path))?.path;

export const pathBelongsToRoot = (path: string, root: string): boolean =>
  path === root || path.startsWith(root.endsWith("/") ? root : `${root}/`);
