import { NasSpaceType } from "#shared/device-files.ts";
import { trimEnd } from "#shared/trim-end.ts";
import type { TFunction } from "i18next";
import "#src/i18n/content.ts";
import "#src/i18n/snapshot.ts";
import { isWithin, normalizeTaskPath } from "#src/utils/device-files/paths.ts";
import type { NasSpace } from "../local-server/domains/files.ts";
import {
  duplicatedStableFingerprints,
  externalRootFingerprint,
  externalSpaces,
  type MediaFingerprint,
} from "./disks.ts";

/** Folders that the device made for its own features, in the order in which they are shown. */
export const FIXED_ROOT_KINDS = ["local-context", "agent-space", "portable-memory"] as const;
export type FixedRootKind = (typeof FIXED_ROOT_KINDS)[number];

const FIXED_ROOT_SPACE = {
  "local-context": { type: NasSpaceType.LocalContext, labelKey: "contextLibrary.root.localContext" },
  "agent-space": { type: NasSpaceType.AgentSpaceBase, labelKey: "contextLibrary.root.agentSpace" },
  "portable-memory": { type: NasSpaceType.PortableMemory, labelKey: "contextLibrary.root.portableMemory" },
} as const;

/** A folder that the tree begins with. */
export type TreeRoot = {
  key: string;
  kind: "user" | "external" | FixedRootKind;
  path: string;
  label: string;
  readOnly: boolean;
  /** Kept up by the device itself: nothing can be put into it. */
  synced?: true;
  /** Nothing of it is read before the user has opened it. */
  consentRequired: boolean;
  mediaFingerprint?: MediaFingerprint;
};

/** An entry that leads to a view rather than to a folder. */
export type SystemNote = {
  kind: "system";
  key: string;
  view: "snapshot" | "recycle";
  labelKey: "snapshot:sidebarEntry" | "content:recycle.title";
};

export type TreeSection = {
  id: "external" | "user" | "system" | FixedRootKind;
  roots: readonly TreeRoot[];
  notes: readonly SystemNote[];
};

type RootsInput = {
  spaces: readonly NasSpace[];
  /** Why the spaces couldn't be read the last time. */
  spacesError?: unknown;
  userRootFallback?: string | undefined;
  t: TFunction<"content">;
  recycleSupported: boolean;
};

export type TreeRoots = {
  sections: readonly TreeSection[];
  roots: readonly TreeRoot[];
  userRoot?: TreeRoot | undefined;
  spacesError?: unknown;
};

const SNAPSHOT: SystemNote = {
  kind: "system",
  key: "system:snapshot",
  view: "snapshot",
  labelKey: "snapshot:sidebarEntry",
};
const RECYCLE: SystemNote = {
  kind: "system",
  key: "system:recycle",
  view: "recycle",
  labelKey: "content:recycle.title",
};

/** The path in the one form in which it is compared; undefined for what can't be a root of the device's own. */
export function fixedRootPath(value: unknown): string | undefined {
  if (typeof value !== "string" || !value.startsWith("/") || value.includes("\\")) return undefined;
  // Control characters come before the blank.
  if (/[^ -\uffff]/.test(value) || value.split("/").some((segment) => segment === "." || segment === ".."))
    return undefined;
  return trimEnd(value, "/") || undefined;
}

function userRootOf({ spaces, userRootFallback, t }: RootsInput): TreeRoot | undefined {
  const space = spaces.find(({ type, path }) => type === NasSpaceType.User && path);
  const path = space?.path ?? userRootFallback;
  if (!path) return undefined;
  const label = space?.name || t("contextLibrary.root.userFallback");
  return { key: "user", kind: "user", path, label, readOnly: false, consentRequired: false };
}

function fixedRootOf(kind: FixedRootKind, { spaces, t }: RootsInput): TreeRoot | undefined {
  const { type, labelKey } = FIXED_ROOT_SPACE[kind];
  const path = fixedRootPath(spaces.find((space) => space.type === type)?.path);
  if (!path) return undefined;
  const synced = kind === "portable-memory" && { synced: true as const };
  return { key: kind, kind, path, label: t(labelKey), readOnly: false, consentRequired: false, ...synced };
}

function externalRootsOf({ spaces, t }: RootsInput): TreeRoot[] {
  const disks = externalSpaces(spaces);
  const duplicated = duplicatedStableFingerprints(disks);
  return disks.map((space) => ({
    key: `external:${space.path}`,
    kind: "external",
    path: space.path,
    label: space.external?.storage_name || space.name || t("contextLibrary.section.external"),
    readOnly: true,
    consentRequired: true,
    mediaFingerprint: externalRootFingerprint(space, duplicated),
  }));
}

/** What the tree of the device's files begins with, in sections. */
export function buildTreeRoots(input: RootsInput): TreeRoots {
  const { spaces, spacesError, recycleSupported } = input;
  const hasFailed = spacesError !== undefined && spacesError !== null && spaces.length === 0;
  const userRoot = userRootOf(input);
  if (hasFailed && !userRoot) return { sections: [], roots: [], spacesError };

  const section = (id: TreeSection["id"], roots: readonly TreeRoot[]): TreeSection => ({ id, roots, notes: [] });
  const fixed = FIXED_ROOT_KINDS.flatMap((kind) => {
    const root = fixedRootOf(kind, input);
    return root ? [section(kind, [root])] : [];
  });
  const disks = externalRootsOf(input);
  const sections = [
    ...fixed,
    ...(disks.length > 0 ? [section("external", disks)] : []),
    section("user", userRoot ? [userRoot] : []),
    { id: "system" as const, roots: [], notes: recycleSupported ? [SNAPSHOT, RECYCLE] : [SNAPSHOT] },
  ];
  const roots = sections.flatMap((one) => one.roots);
  return { sections, roots, userRoot, ...(hasFailed && { spacesError }) };
}

/** The root that holds the path; of roots within each other the innermost. */
export function findRootForPath(roots: readonly TreeRoot[], path: string): TreeRoot | undefined {
  let found: TreeRoot | undefined;
  for (const root of roots)
    if (isWithin(path, root.path) && root.path.length > (found?.path.length ?? -1)) found = root;
  return found;
}

const isFixedKind = (kind: TreeRoot["kind"]): boolean => (FIXED_ROOT_KINDS as readonly string[]).includes(kind);

/** A folder of the device's own making: neither its name nor its place can be changed. */
export function isFixedFolder(root: TreeRoot, path: string): boolean {
  if (!isFixedKind(root.kind)) return false;
  const [top, at] = [normalizeTaskPath(root.path), normalizeTaskPath(path)];
  if (at === top) return true;
  return root.kind === "agent-space" && at.startsWith(`${top}/`) && !at.slice(top.length + 1).includes("/");
}

export function isFixedPath(roots: readonly TreeRoot[], path: string): boolean {
  const root = findRootForPath(roots, path);
  return root !== undefined && isFixedFolder(root, path);
}

/** A root itself. Renaming, moving or deleting it would take everything at once. */
export const isRootPath = (roots: readonly TreeRoot[], path: string): boolean =>
  roots.some((root) => normalizeTaskPath(root.path) === normalizeTaskPath(path));

export type PathAccess = {
  root: TreeRoot | null;
  readOnly: boolean;
  deleteLocked: boolean;
  synced: boolean;
  readable: boolean;
};

/** By path: the disks that may be read now. */
export type Consents = Readonly<Record<string, true>>;

export const canReadRoot = (root: TreeRoot, consented: Consents): boolean =>
  !root.consentRequired || consented[root.path] === true;

/** What may be done with several entries at once: only what each of them allows. */
export type GroupAccess = { canRead: boolean; canTake: boolean; canDelete: boolean };

export function resolveGroupAccess(
  roots: readonly TreeRoot[],
  paths: readonly string[],
  consented: Consents,
): GroupAccess {
  // What lies in one folder is treated alike, and there may be a hundred thousand of it.
  const byFolder = new Map(paths.map((path) => [path.slice(0, path.lastIndexOf("/")), path]));
  const isKept = [...byFolder.values()].some((path) => isFixedPath(roots, path) || isRootPath(roots, path));
  const all = [...byFolder.values()].map((path) => resolvePathAccess(roots, path, consented));
  return {
    canRead: all.every(({ readable }) => readable),
    canTake: !isKept && all.every(({ readOnly }) => !readOnly),
    canDelete: !isKept && all.every(({ deleteLocked }) => !deleteLocked),
  };
}

/** It holds the agents' homes and nothing else: what lay beside them would count as one, and never get out again. */
const holdsOnlyHomes = (root: TreeRoot, path: string): boolean =>
  root.kind === "agent-space" && normalizeTaskPath(path) === normalizeTaskPath(root.path);

/** What may be done at the path. Outside all roots that is nothing. */
export function resolvePathAccess(roots: readonly TreeRoot[], path: string, consented: Consents = {}): PathAccess {
  const root = findRootForPath(roots, path);
  if (!root) return { root: null, readOnly: true, deleteLocked: true, synced: false, readable: false };
  const synced = root.synced === true;
  return {
    root,
    readOnly: root.readOnly || synced || holdsOnlyHomes(root, path),
    deleteLocked: root.readOnly,
    synced,
    readable: canReadRoot(root, consented),
  };
}
