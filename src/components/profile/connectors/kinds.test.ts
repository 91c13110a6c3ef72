import { expect, test } from "vitest";
import { SERVICES } from "#sim/cloud/connectors/services.ts";
import { serviceUse } from "./kinds.ts";

test("what a service of the catalogue is good for can be said in every language", () => {
  expect(SERVICES.filter((service) => !serviceUse(service)).map(({ name }) => name)).toEqual([]);
});
