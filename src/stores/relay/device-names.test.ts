import { expect, test } from "vitest";
import type { DeviceBinding } from "#src/services/devices/index.ts";
import { withNewestNames } from "./device-names.ts";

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
const running = (device_name: string) => ({
  runtime_snapshot: { device: { device_sn: "MVT1", device_name }, agents: { count: 2 } },
});

test.each<[string, DeviceBinding, DeviceBinding | undefined, DeviceBinding]>([
  ["nothing was shown before", named("Fresh"), undefined, named("Fresh")],
  ["the list knows no name", named(), named("Shown", MONDAY), named("Shown", MONDAY)],
  ["the same name without a time", named("Same"), named("Same", MONDAY), named("Same", MONDAY)],
  ["a newer name", named("Newer", TUESDAY), named("Shown", MONDAY), named("Newer", TUESDAY)],
  ["an older name", named("Older", MONDAY), named("Shown", TUESDAY), named("Shown", TUESDAY)],
  ["another name without a time", named("Fresh"), named("Shown", TUESDAY), named("Fresh")],
  ["blanks", named("  ", TUESDAY), named(` ${"é🦊".repeat(50)}`, MONDAY), named("é🦊".repeat(40), MONDAY)],
  [
    "an older name in all that is told of it",
    named("Old", MONDAY, running("Old")),
    named("Shown", TUESDAY),
    named("Shown", TUESDAY, running("Shown")),
  ],
  [
    "the cloud's own nickname",
    named("Old", MONDAY, { device_name: "Nick" }),
    named("Shown", TUESDAY),
    named("Old", MONDAY, { device_name: "Nick" }),
  ],
])("a list's name against the one that is shown: %s", (_, fresh, shown, expected) => {
  expect(withNewestNames([fresh], shown ? [shown] : [])).toEqual([expected]);
});
