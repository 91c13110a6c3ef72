import { expect, test } from "vitest";
import { nearestTests } from "./near.ts";

test("the tests of a worker are near it, however it is started", () => {
  const workers = {
    "main/agent-context/staging/staging.worker.ts": "main/agent-context/staging/staging.test.ts",
    "platform/windows/looking.worker.ts": "main/computer-control/desktop/desktop.test.ts",
    "src/components/preview/kinds/package/package.worker.ts": "src/components/preview/kinds/package/packages.test.tsx",
  };
  const near = nearestTests(Object.keys(workers), 40);
  expect(near).toEqual(expect.arrayContaining(Object.values(workers)));
});
