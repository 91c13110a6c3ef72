import { snKey } from "#shared/device-serial.ts";
import type { DeviceBinding } from "#src/services/devices/index.ts";
import type { PendingRename } from "./last-binding.ts";

const LONGEST_NAME = 80;

/** Undefined for a name of blanks. */
export const normalizedName = (name: string | undefined): string | undefined =>
  Array.from(name?.trim() ?? "")
    .slice(0, LONGEST_NAME)
    .join("") || undefined;

/** The name that the device gives itself, and when it did. */
export const nameSnapshot = ({ basic_snapshot }: DeviceBinding) => ({
  name: normalizedName(basic_snapshot?.device_name),
  updatedAt: basic_snapshot?.updated_at,
});

const timeOf = (text: string | undefined): number => Date.parse(text ?? "") || 0;

/** The cloud's nickname stays as it is. */
export function withUpdatedDeviceName(binding: DeviceBinding, name: string, updatedAt?: string): DeviceBinding {
  const { device_sn, runtime_snapshot } = binding;
  const { updated_at: _replaced, ...snapshot } = binding.basic_snapshot ?? {};
  const named = { device_sn, device_name: name };
  return {
    ...binding,
    basic_snapshot: { ...snapshot, ...named, ...(updatedAt && { updated_at: updatedAt }) },
    ...(runtime_snapshot && {
      runtime_snapshot: { ...runtime_snapshot, device: { ...runtime_snapshot.device, ...named } },
    }),
  };
}

type Rename = Omit<PendingRename, "pending"> & {
  pending: boolean;
  /** Lists asked for up to here may still have the old name. */
  confirmedThrough?: number;
  /** The list that had the new one. */
  confirmedBy?: number;
};

/** Which names and which list of the cloud an answer belongs to. */
export type ListRevisions = { names: number; list: number };

/** Names that the user gave, until the cloud tells them back. Lists that are older than a rename don't undo it. */
export class DeviceRenames {
  /** Grows with every rename. */
  revision = 0;
  readonly #renames = new Map<string, Rename>();

  /** A rename that hasn't been confirmed when it has to survive the page. */
  pendingOf(deviceSn: string): PendingRename | undefined {
    const { pending, revision, name, serverUpdatedAt } = this.#renames.get(snKey(deviceSn)) ?? {};
    if (!pending || !revision || !name) return undefined;
    return { pending, revision, name, ...(serverUpdatedAt && { serverUpdatedAt }) };
  }

  rename(deviceSn: string, name: string, serverUpdatedAt: string | undefined): void {
    this.revision += 1;
    const rename = { revision: this.revision, name, pending: true, ...(serverUpdatedAt && { serverUpdatedAt }) };
    this.#renames.set(snKey(deviceSn), rename);
  }

  /** Takes over what an earlier page left. */
  restore(deviceSn: string, kept: PendingRename | undefined): void {
    const name = normalizedName(kept?.name);
    if (!kept || !name) return;
    const known = this.#renames.get(snKey(deviceSn));
    if (!known || kept.revision > known.revision) this.#renames.set(snKey(deviceSn), { ...kept, name });
    this.revision = Math.max(this.revision, kept.revision);
  }

  forget(deviceSn: string): void {
    this.#renames.delete(snKey(deviceSn));
  }

  forgetAll(): void {
    this.revision += 1;
    this.#renames.clear();
  }

  /** Answers the devices that were renamed and have left the account since. */
  reconcile(listed: readonly DeviceBinding[], asked: ListRevisions, newestList: number): string[] {
    const bySn = new Map(listed.map((binding) => [snKey(binding.device_sn), binding]));
    const gone: string[] = [];
    for (const [sn, rename] of this.#renames) {
      const binding = bySn.get(sn);
      const isAskedLater = rename.revision <= asked.names;
      if (!binding && isAskedLater) gone.push(sn);
      if (!binding || !rename.pending || !isAskedLater) continue;
      const { name, updatedAt } = nameSnapshot(binding);
      const [before, after] = [timeOf(rename.serverUpdatedAt), timeOf(updatedAt)];
      if (name !== rename.name || (before && after && after <= before)) continue;
      const confirmed = { confirmedThrough: Math.max(asked.list, newestList), confirmedBy: asked.list };
      this.#renames.set(sn, { ...rename, pending: false, ...confirmed });
    }
    return gone;
  }

  /** The listed devices, each under the name that the user should see. */
  merge(
    fresh: readonly DeviceBinding[],
    current: readonly DeviceBinding[],
    asked: ListRevisions,
  ): readonly DeviceBinding[] {
    const bySn = new Map(current.map((binding) => [snKey(binding.device_sn), binding]));
    return fresh.map((binding) => this.#named(binding, bySn.get(snKey(binding.device_sn)), asked));
  }

  #named(fresh: DeviceBinding, current: DeviceBinding | undefined, asked: ListRevisions): DeviceBinding {
    if (fresh.device_name?.trim()) {
      this.forget(fresh.device_sn);
      return fresh;
    }
    const shown = current && nameSnapshot(current);
    const rename = this.#renames.get(snKey(fresh.device_sn));
    if (rename && holdsAgainst(rename, asked))
      return withUpdatedDeviceName(fresh, rename.name, shown?.updatedAt ?? rename.serverUpdatedAt);
    if (!shown?.name) return fresh;
    const told = nameSnapshot(fresh);
    const keepShown = () => withUpdatedDeviceName(fresh, shown.name ?? "", shown.updatedAt);
    if (!told.name) return keepShown();
    if (told.name === shown.name) return told.updatedAt ? fresh : keepShown();
    const [before, after] = [timeOf(shown.updatedAt), timeOf(told.updatedAt)];
    return !before || !after || before < after ? fresh : keepShown();
  }
}

function holdsAgainst(rename: Rename, asked: ListRevisions): boolean {
  const { pending, revision, confirmedThrough = 0, confirmedBy } = rename;
  return pending || revision > asked.names || (confirmedThrough >= asked.list && confirmedBy !== asked.list);
}
