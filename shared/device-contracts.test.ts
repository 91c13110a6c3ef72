import { expect, test } from "vitest";
import { isNegotiatedDeviceWebServiceCapability, replacementContractObserved } from "./device-contracts.ts";

const bare = { v1: true, prefix: "/bridge" };
const whole = {
  ...bare,
  schema: 1,
  instance_id: "i-1",
  base_v1_ready: true,
  auth_mode: "gateway",
  manifest_revision: "2026.12",
};
const bookmarks = "file.bookmarks.v1";

test.each<[string, unknown, boolean, boolean]>([
  ["the oldest announcement", bare, true, false],
  ["a whole one", whole, true, true],
  ["one without a set of contracts", { ...whole, manifest_revision: null }, true, false],
  ["one with an unknown set", { ...whole, manifest_revision: "toString" }, false, false],
  ["half a one", { ...bare, schema: 1 }, false, false],
  ["one that isn't ready", { ...whole, base_v1_ready: false }, false, false],
  ["another service", { ...whole, prefix: "/api" }, false, false],
  ["nothing", undefined, false, false],
])("%s of a web service", (_, announced, isNegotiated, hasBookmarks) => {
  expect(isNegotiatedDeviceWebServiceCapability(announced)).toBe(isNegotiated);
  expect(replacementContractObserved(announced, bookmarks)).toBe(hasBookmarks);
});
