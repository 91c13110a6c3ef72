import { canonicalSn, snMatches } from "#shared/device-serial.ts";
import { Refusal } from "./task-errors.ts";

type Hold = { ownerId: string; deviceSn: string; dir: string };
type EnqueueTarget = { type: "upload" | "download"; deviceSn: string; paths: readonly string[] };

/** The one form in which device folders are compared; nothing for what is none. */
export function normalizeTargetPath(input: unknown): string | null {
  if (typeof input !== "string" || input.includes("\0")) return null;
  const path = input.replaceAll("\\", "/");
  const segments = path.split("/").filter((segment) => segment !== "" && segment !== ".");
  return path.startsWith("/") && !segments.includes("..") ? `/${segments.join("/")}` : null;
}

const isBelow = (inner: string, outer: string) => outer === "/" || inner === outer || inner.startsWith(`${outer}/`);
export const overlap = (a: string, b: string): boolean => isBelow(a, b) || isBelow(b, a);

/** An import writes a whole tree of a device. Nobody else moves files there meanwhile. */
export class TargetPathLocks {
  readonly #holds = new Map<string, Hold>();

  hold(ownerId: string, deviceSn: string, folder: string): boolean {
    const dir = normalizeTargetPath(folder);
    if (!ownerId || !dir) return false;
    this.#holds.set(ownerId, { ownerId, deviceSn, dir });
    return true;
  }

  release(ownerId: string): boolean {
    return this.#holds.delete(ownerId);
  }

  isHeld(ownerId: string): boolean {
    return this.#holds.has(ownerId);
  }

  list(): Hold[] {
    return [...this.#holds.values()];
  }

  clear(): void {
    this.#holds.clear();
  }

  /** Whoever doesn't know the device has to respect the holds of all. */
  conflicting(deviceSn: string | null, targetPath: unknown, exceptOwner?: string): Hold | null {
    const path = normalizeTargetPath(targetPath);
    if (!path) return null;
    const isInWay = (hold: Hold) =>
      hold.ownerId !== exceptOwner &&
      (deviceSn === null || snMatches(hold.deviceSn, deviceSn)) &&
      overlap(hold.dir, path);
    return this.list().find(isInWay) ?? null;
  }
}

export const targetPathLocks = new TargetPathLocks();

/** Enqueues that the sidecar hasn't answered yet. */
const inflightEnqueueTargets = new Set<EnqueueTarget>();

export function assertTargetPathFree(deviceSn: unknown, paths: readonly unknown[]): void {
  const sn = canonicalSn(deviceSn) ?? null;
  if (!paths.some((path) => targetPathLocks.conflicting(sn, path))) return;
  throw new Refusal(
    "TARGET_BUSY",
    "a local context import is writing to this folder on the device; wait for it to finish or cancel it",
  );
}

/** Until the returned function is called, an import sees that something is about to move there. */
export function reserveEnqueueTargets(
  type: EnqueueTarget["type"],
  deviceSn: string,
  paths: readonly string[],
): () => void {
  const target = { type, deviceSn, paths };
  inflightEnqueueTargets.add(target);
  return () => void inflightEnqueueTargets.delete(target);
}

type Transfer = { id: string; type: EnqueueTarget["type"]; status: string; deviceSn: string; paths: readonly string[] };
export type TransferConflict = { taskId: string; type: EnqueueTarget["type"]; status: string };

/** The first unfinished transfer that touches the folder: of these, or of those that are just being queued. */
export function findTargetPathConflict(
  transfers: Iterable<Transfer>,
  deviceSn: string,
  folder: unknown,
): TransferConflict | null {
  const dir = normalizeTargetPath(folder);
  if (!dir) return null;
  const touches = (target: Pick<Transfer, "deviceSn" | "paths">) =>
    // One whose device nobody knows could be this one.
    (!canonicalSn(target.deviceSn) || snMatches(target.deviceSn, deviceSn)) &&
    target.paths.some((path) => overlap(normalizeTargetPath(path) ?? "/", dir));
  for (const one of transfers) if (touches(one)) return { taskId: one.id, type: one.type, status: one.status };
  for (const one of inflightEnqueueTargets) if (touches(one)) return { taskId: "", type: one.type, status: "queued" };
  return null;
}
