import { NasSpaceType } from "#shared/device-files.ts";
import type { ExternalDisk, NasSpace } from "../local-server/domains/files.ts";

/** What tells one disk from another. A stable one holds wherever and whenever the disk is plugged in. */
export type MediaFingerprint = { value: string; stable: boolean };

const STABLE = "uuid:";
const stableFingerprintValue = (disk: ExternalDisk | undefined): string | undefined =>
  disk?.uuid ? STABLE + disk.uuid.trim().toLowerCase() : undefined;

export const isStableFingerprintValue = (value: unknown): value is string =>
  typeof value === "string" && /^uuid:[^\sA-Z]{1,256}$/.test(value);

/** For disks without an identity of their own. It holds for the session only. */
export function tupleFingerprint(disk: ExternalDisk | undefined, extra: readonly string[] = []): MediaFingerprint {
  const { storage_name = "", dev_path = "", fs_type = "", total_size, mount_id } = disk ?? {};
  const isMounted = Number.isSafeInteger(mount_id) && (mount_id as number) > 0;
  const size = Number.isFinite(total_size) ? String(total_size) : "";
  const parts = [storage_name, dev_path, fs_type, size, ...(isMounted ? [`mount:${mount_id}`] : []), ...extra];
  return { value: parts.join("|"), stable: false };
}

/** Copies of one disk share its identity, which then tells none of them apart. */
export function duplicatedStableFingerprints(spaces: readonly NasSpace[]): ReadonlySet<string> {
  const seen = new Set<string>();
  const values = spaces.flatMap(({ external }) => stableFingerprintValue(external) ?? []);
  return new Set(values.filter((value) => seen.has(value) || !seen.add(value)));
}

export function externalRootFingerprint(space: NasSpace, duplicated: ReadonlySet<string>): MediaFingerprint {
  const value = stableFingerprintValue(space.external);
  return value !== undefined && !duplicated.has(value) ? { value, stable: true } : tupleFingerprint(space.external);
}

type MaybeFingerprint = MediaFingerprint | undefined;
export const sameMediaFingerprint = (a: MaybeFingerprint, b: MaybeFingerprint): boolean =>
  a?.value === b?.value && a?.stable === b?.stable;

export const externalSpaces = (spaces: readonly NasSpace[]): NasSpace[] =>
  spaces.filter(({ type, path }) => type === NasSpaceType.External && path !== "");

export type MediaVerdict = {
  verdict: "ok" | "gone" | "changed";
  live: NasSpace | null;
  liveFingerprint: MediaFingerprint | null;
  duplicated: ReadonlySet<string>;
};

/** Whether the disk that a root stands for is still the one at its place. */
export function compareExternalMedia(
  root: { kind: string; path: string; mediaFingerprint?: MediaFingerprint | undefined },
  spaces: readonly NasSpace[],
): MediaVerdict {
  const disks = externalSpaces(spaces);
  const duplicated = duplicatedStableFingerprints(disks);
  if (root.kind !== "external") return { verdict: "ok", live: null, liveFingerprint: null, duplicated };
  const live = disks.find(({ path }) => path === root.path);
  if (!live) return { verdict: "gone", live: null, liveFingerprint: null, duplicated };
  const liveFingerprint = externalRootFingerprint(live, duplicated);
  const isSame = sameMediaFingerprint(liveFingerprint, root.mediaFingerprint);
  return { verdict: isSame ? "ok" : "changed", live, liveFingerprint, duplicated };
}
