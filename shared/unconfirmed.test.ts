import { expect, test } from "vitest";
import { isUnconfirmed, ourAddress, theirAddress } from "./unconfirmed.ts";

test("an address that a real device calls otherwise leads there with all that is below it, and back", () => {
  const names = {
    "/api/v1/file/snapshot": "/api/v2/snapshots",
    "/api/v1/channel/:id/toggle": "/api/v1/messengers/:id/switch",
  };
  for (const [ours, theirs] of [
    ["/api/v1/file/snapshot/targets?limit=2", "/api/v2/snapshots/targets?limit=2"],
    ["/api/v1/channel/7/toggle", "/api/v1/messengers/7/switch"],
    ["/api/v1/file/snapshots", "/api/v1/file/snapshots"],
  ] as const) {
    expect(theirAddress(ours, names)).toBe(theirs);
    expect(ourAddress(theirs, names)).toBe(ours);
  }
  expect(["/api/v1/file/snapshot/usage", "/api/v1/file/space"].map(isUnconfirmed)).toEqual([true, false]);
});
