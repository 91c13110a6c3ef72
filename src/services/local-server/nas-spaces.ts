import { NasSpaceType } from "#shared/device-files.ts";
import { NAS_USER_ROOT } from "#src/constants/nas-paths.ts";
import type { NasSpace } from "./domains/files.ts";

type Spaces = readonly NasSpace[] | undefined;

/** With the fallback there is an answer before the device has listed its spaces. */
export const getUserSpacePath = (spaces: Spaces, { fallback = false } = {}): string | undefined =>
  spaces?.find(({ type }) => type === NasSpaceType.User)?.path ?? (fallback ? NAS_USER_ROOT : undefined);

export const pathBelongsToRoot = (path: string, root: string): boolean =>
  path === root || path.startsWith(root.endsWith("/") ? root : `${root}/`);
