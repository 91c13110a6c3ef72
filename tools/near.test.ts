import { expect, test } from "vitest";
import { nearestTests } from "./near.ts";

test.each([
  ["main/agent-context/staging/staging.worker.ts", "main/agent-context/staging/staging.test.ts"],
  ["platform/windows/looking.worker.ts", "main/computer-control/desktop/desktop.test.ts"],
  ["src/components/preview/kinds/package/package.worker.ts", "src/components/preview/kinds/package/packages.test.tsx"],
])("the tests of a worker are near it, however it is started: %s", (worker, its) => {
  expect(nearestTests([worker], Infinity)).toContain(its);
});

test("what is set up for every test concerns all of them", () => {
  expect(nearestTests(["test/support/patience.ts"], Infinity).length).toBeGreaterThan(300);
});

test.each([
  "main/account-session/account-session.ts",
  "main/agent-bundles/service.ts",
  "src/services/payments/money.ts",
])("the tests beside %s come first", (file) => {
  const folder = file.slice(0, file.lastIndexOf("/"));
  const folders = nearestTests([file]).map((test) => test.slice(0, test.lastIndexOf("/")));
  expect(folders[0]).toBe(folder);
  expect(folders.slice(folders.findIndex((one) => one !== folder))).not.toContain(folder);
});
