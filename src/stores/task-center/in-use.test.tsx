import { expect, onTestFinished, test } from "vitest";
import { isInUse } from "./in-use.ts";
import { type CenterTask, useTaskCenterStore } from "./index.ts";

const upload = { id: "a", type: "upload", status: "running", deviceSn: "MT-1", targetPath: "/data/user/Family" };

test.each<[string, object, boolean]>([
  ["/data/user/Family", {}, true],
  ["/data/user", {}, true],
  // The folder that is just being uploaded.
  ["/data/user/Family/Trip", {}, true],
  ["/data/user/Family/Other", {}, false],
  ["/data/user/Fam", {}, false],
  ["/data/user/Family", { status: "completed" }, false],
  ["/data/user/Family", { status: "paused" }, true],
  ["/data/user/Family", { deviceSn: "MT-2" }, false],
  ["/data/user/Family", { type: "download" }, true],
])("%s of a device is in use while a transfer is %j: %s", (path, change, expected) => {
  onTestFinished(() => useTaskCenterStore.setState(useTaskCenterStore.getInitialState(), true));
  const children = [{ path: "Trip/1.jpg" }];
  useTaskCenterStore.setState({ tasks: [{ ...upload, children, ...change } as unknown as CenterTask] });
  expect(isInUse("MT-1", [path])).toBe(expected);
});
