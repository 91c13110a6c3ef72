import { expect, test } from "vitest";
import type { DeviceBinding } from "#src/services/devices/index.ts";
import { DeviceRenames, normalizedName, withUpdatedDeviceName } from "./device-names.ts";

const [MONDAY, TUESDAY] = ["2026-01-05T00:00:00Z", "2026-01-06T00:00:00Z"];

const named = (name?: string, updatedAt?: string, more: Partial<DeviceBinding> = {}): DeviceBinding => ({
  id: "b1",
  user_id: "ann",
  device_sn: "MVT1",
  ...(name !== undefined && {
    basic_snapshot: { device_sn: "MVT1", device_name: name, ...(updatedAt && { updated_at: updatedAt }) },
  }),
  ...more,
});

test("a name is trimmed and has at most eighty characters", () => {
  expect([normalizedName("  "), normalizedName(" Hall "), normalizedName("é🦊".repeat(50))]).toEqual([
    undefined,
    "Hall",
    "é🦊".repeat(40),
  ]);
});

test("a name goes into all snapshots of the device, and not into the cloud's nickname", () => {
  const runtime_snapshot = { device: { device_sn: "MVT1", device_name: "Old" }, agents: { count: 2 } };
  const before = named("Old", MONDAY, { device_name: "Nick", runtime_snapshot });
  const named_ = { device_sn: "MVT1", device_name: "New" };
  expect(withUpdatedDeviceName(before, "New")).toEqual({
    ...before,
    basic_snapshot: named_,
    runtime_snapshot: { ...runtime_snapshot, device: named_ },
  });
});

test.each<[string, DeviceBinding, DeviceBinding | undefined, DeviceBinding]>([
  ["nothing was shown before", named("Fresh"), undefined, named("Fresh")],
  ["the list knows no name", named(), named("Shown", MONDAY), named("Shown", MONDAY)],
  ["the same name without a time", named("Same"), named("Same", MONDAY), named("Same", MONDAY)],
  ["a newer name", named("Newer", TUESDAY), named("Shown", MONDAY), named("Newer", TUESDAY)],
  ["an older name", named("Older", MONDAY), named("Shown", TUESDAY), named("Shown", TUESDAY)],
  ["another name without a time", named("Fresh"), named("Shown", TUESDAY), named("Fresh")],
])("a list's name against the one that is shown: %s", (_, fresh, shown, expected) => {
  expect(new DeviceRenames().merge([fresh], shown ? [shown] : [], { names: 0, list: 1 })).toEqual([expected]);
});

test("a rename holds until a list that was asked for later has it, and then against older lists", () => {
  const renames = new DeviceRenames();
  const shows = (fresh: DeviceBinding, asked: { names: number; list: number }, newest = asked.list) => {
    renames.reconcile([fresh], asked, newest);
    const [binding] = renames.merge([fresh], [named("New", MONDAY)], asked);
    return [binding?.basic_snapshot?.device_name, renames.pendingOf("mvt1") !== undefined];
  };
  renames.rename("MVT1", "New", MONDAY);
  expect(shows(named("Old", TUESDAY), { names: 0, list: 1 })).toEqual(["New", true]);
  expect(shows(named("Old", TUESDAY), { names: 1, list: 2 })).toEqual(["New", true]);
  expect(shows(named("New", MONDAY), { names: 1, list: 3 })).toEqual(["New", true]);
  expect(shows(named("New", TUESDAY), { names: 1, list: 4 }, 6)).toEqual(["New", false]);
  // The cloud's other servers may lag behind the one that confirmed it.
  expect(shows(named("Old", TUESDAY), { names: 1, list: 5 }, 6)).toEqual(["New", false]);
  expect(shows(named("Third", TUESDAY), { names: 1, list: 7 })).toEqual(["Third", false]);
});

test("the cloud's nickname ends a rename, and a device that has gone is named as such", () => {
  const renames = new DeviceRenames();
  renames.rename("MVT1", "New", undefined);
  const nicknamed = named("Old", MONDAY, { device_name: "Nick" });
  expect(renames.merge([nicknamed], [], { names: 1, list: 1 })).toEqual([nicknamed]);
  expect(renames.pendingOf("MVT1")).toBeUndefined();

  renames.rename("MVT1", "New", undefined);
  expect(renames.reconcile([], { names: 1, list: 2 }, 2)).toEqual([]);
  expect(renames.reconcile([], { names: 2, list: 3 }, 3)).toEqual(["MVT1"]);
});
