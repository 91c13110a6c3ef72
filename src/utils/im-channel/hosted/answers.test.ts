import { expect, test } from "vitest";
import { hostedSession } from "./answers.ts";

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
