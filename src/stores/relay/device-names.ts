import { snKey } from "#shared/device-serial.ts";
import type { DeviceBinding } from "#src/services/devices/index.ts";

const LONGEST_NAME = 80;

/** Undefined for a name of blanks. */
const normalizedName = (name: string | undefined): string | undefined =>
  Array.from(name?.trim() ?? "")
    .slice(0, LONGEST_NAME)
    .join("") || undefined;

/** The name that the device gives itself, and when it did. */
const nameSnapshot = ({ basic_snapshot }: DeviceBinding) => ({
  name: normalizedName(basic_snapshot?.device_name),
  updatedAt: basic_snapshot?.updated_at,
});

export function hasSameName(a: DeviceBinding, b: DeviceBinding): boolean {
  const [one, other] = [nameSnapshot(a), nameSnapshot(b)];
  return (
    a.device_name === b.device_name &&
    one.name === other.name &&
    (one.name === undefined || one.updatedAt === other.updatedAt)
  );
}

/** The cloud's nickname stays as it is. */
function withDeviceName(binding: DeviceBinding, name: string, updatedAt: string | undefined): DeviceBinding {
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

/** The listed devices, each under the name that the user should see: an older list doesn't bring back an older name. */
export function withNewestNames(
  fresh: readonly DeviceBinding[],
  current: readonly DeviceBinding[],
): readonly DeviceBinding[] {
  const bySn = new Map(current.map((binding) => [snKey(binding.device_sn), binding]));
  return fresh.map((binding) => withNewestName(binding, bySn.get(snKey(binding.device_sn))));
}

const timeOf = (text: string | undefined): number => Date.parse(text ?? "") || 0;

function withNewestName(fresh: DeviceBinding, current: DeviceBinding | undefined): DeviceBinding {
  const { name, updatedAt } = (current && nameSnapshot(current)) ?? {};
  if (fresh.device_name?.trim() || !name) return fresh;
  const told = nameSnapshot(fresh);
  const [before, after] = [timeOf(updatedAt), timeOf(told.updatedAt)];
  const isOlder = told.name === name ? !told.updatedAt : before > 0 && after > 0 && before >= after;
  return told.name && !isOlder ? fresh : withDeviceName(fresh, name, updatedAt);
}
