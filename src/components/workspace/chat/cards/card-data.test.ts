import { expect, test } from "vitest";
import { chips, deleteConfirm, fileReferences, subTasks } from "./card-data.ts";

test("what a device names twice is asked, counted and shown once", () => {
  expect(deleteConfirm({ paths: ["/a", "/b", "/a", ""] })).toEqual({ paths: ["/a", "/b"] });
  expect(fileReferences([{ path: "/a" }, { path: "/a" }, {}])).toEqual([{ path: "/a" }]);
  expect(chips(["Yes", { id: "1", label: "Yes" }, "No"])?.map(({ label }) => label)).toEqual(["Yes", "No"]);
  const task = { id: "a", label: "Search" };
  expect(
    subTasks([
      { ...task, status: "running" },
      { ...task, status: "failed" },
    ]),
  ).toEqual([{ ...task, status: "failed" }]);
});
