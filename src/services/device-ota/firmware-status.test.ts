import { expect, test } from "vitest";
import { firmwareStatus } from "./firmware-status.ts";

const idle = { busy: false, rebooting: false };

test.each<[string, unknown, unknown]>([
  [
    "its envelope",
    { code: 0, data: { state: " Upgrading ", busy: true, target_version: "4.3.0", current_version: "4.2.0" } },
    { state: "upgrading", busy: true, rebooting: false, currentVersion: "4.2.0", targetVersion: "4.3.0" },
  ],
  ["no envelope", { state: "idle", busy: null, operation: null }, { state: "idle", ...idle }],
  // Otherwise a component that is being installed would pass for the firmware.
  [
    "the other names",
    { data: { state: "upgrading", componentId: "ocr" } },
    { state: "upgrading", componentId: "ocr", ...idle, busy: true },
  ],
  ["a refusal", { code: 7, message: "no", state: "idle" }, undefined],
  ["no state", { code: 0, data: { busy: true } }, undefined],
])("what the firmware's service says is read with %s", (_, answer, read) => {
  expect(firmwareStatus(answer)).toEqual(read);
});
