import { expect, test } from "vitest";
import { hostedCapability, hostedSession } from "./answers.ts";

test.each([
  ["pending", false, "pending"],
  ["verifying", false, "pending"],
  ["verifying", true, "pending"],
  ["connected", true, "connected"],
  ["connected", false, undefined],
  ["pending", true, undefined],
  ["expired", true, undefined],
  ["", false, undefined],
])("a binding that is called %j, connected: %s, counts as %s", (status, connected, as) => {
  const answer = { binding_id: "b1", status, connected };
  expect(hostedSession(answer, { kind: "telegram", agentId: "main", deviceSn: "SN1" })?.status).toBe(as);
});

test.each([
  ["telegram", { protocol: "official_v1" }, true],
  ["telegram", { data: { protocol: "official_v1", available: true } }, true],
  ["telegram", { protocol: "official_v2" }, false],
  ["slack", { protocol: "official_v1" }, false],
  ["slack", { shared_setup_version: 1 }, false],
  ["slack", { shared_setup_version: 1, client_cleanup_handoff_v1: true }, true],
])("the makers’ bot for %s is offered by a device that says %j: %s", (kind, said, is) =>
  expect(hostedCapability(kind)({ available: true, ...said })?.available).toBe(is),
);
