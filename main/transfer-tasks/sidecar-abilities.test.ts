import { expect, test } from "vitest";
import type { TaskRouteLease } from "./route-leases.ts";
import { routedParams } from "./sidecar-abilities.ts";

const route = { deviceSn: "SN1", origin: "http://192.168.1.2", apiPrefix: "" } as const;
const lease = { route, authToken: "t", fileRoute: { id: "way" } } as TaskRouteLease;
const entries = [{ path: "/a", rel: "a" }];

test("an older process for transfers gets nothing that it doesn't know", () => {
  const given = { route, authToken: "t" };
  const asked = { clientRef: "transfer:1", sources: ["/a"] };
  expect(routedParams(asked, lease, new Set(["task.route.v1"]))).toEqual({ sources: ["/a"], ...given });
  const able = new Set(["task.route.v1", "upload.clientRef", "file.route.v1"]);
  expect(routedParams(asked, lease, able)).toEqual({ ...asked, ...given, fileRouteId: "way" });
});

test.each([
  ["no way of its own", {}, lease, []],
  ["a device behind a bridge", {}, { ...lease, route: { ...route, apiPrefix: "/bridge" } }, ["task.route.v1"]],
  ["an album", { clientRef: "album-upload:x" }, lease, ["task.route.v1", "upload.clientRef"]],
  ["single files", { entries }, lease, ["task.route.v1"]],
  [
    "a recording",
    { entries: [{ growing: true }] },
    lease,
    ["task.route.v1", "upload.entries", "upload.entries.taskKey"],
  ],
] as const)("nothing begins that it can't do: %s", (_, params, way, features) =>
  expect(() => routedParams(params, way as TaskRouteLease, new Set(features))).toThrow("sidecar binary lacks"),
);
