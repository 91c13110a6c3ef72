import { expect, test } from "vitest";
import { buildFileTree, diffVersionFiles, mergeIntoSourceTree, parseUnifiedDiff } from "./source.ts";

test("lines that look like headers are read by where they stand", () => {
  const patch = [
    "diff --git a/q.sql b/q.sql",
    "--- a/q.sql",
    "+++ b/q.sql",
    "@@ -1,3 +1,3 @@ function rows",
    "--- x",
    "+++y",
    "",
    " same",
    "\\ No newline at end of file",
    "diff --git a/z b/z",
    "",
  ].join("\n");
  expect(
    parseUnifiedDiff(patch)
      .map(({ kind }) => kind)
      .join(" "),
  ).toBe("meta meta meta hunk remove add context context meta meta");
});

test("versions are told apart by their files' hashes, and by size where there is none", () => {
  const file = (path: string, size: number, hash?: string) => ({ path, size, ...(hash && { hash }) });
  expect(
    diffVersionFiles(
      [file("a", 1, "x"), file("b", 5), file("n", 2, "n")],
      [file("a", 2, "x"), file("b", 4), file("o", 9)],
    ),
  ).toEqual({
    approximate: true,
    changes: [
      { path: "n", kind: "added", size: 2 },
      { path: "b", kind: "modified", size: 5 },
      { path: "o", kind: "removed", size: 9 },
    ],
  });
});

test("the groups of a device are one tree, without what only the device uses", () => {
  const group = (key: string, ...paths: string[]) => ({
    key,
    truncated: key === "data",
    files: paths.map((path) => ({ path, size: 1 })),
  });
  const { files, truncated } = mergeIntoSourceTree([
    group("source", "a/b", "a", "src//x.js"),
    group("config", "spec.yaml"),
    group("data", "app.db"),
    group("logs", "app.log"),
  ]);
  expect(truncated).toBe(false);
  const told = (nodes: ReturnType<typeof buildFileTree>): string =>
    nodes.map(({ name, file, children }) => (file ? name : `${name}/(${told(children)})`)).join(" ");
  expect(told(buildFileTree(files))).toBe("a/(b) logs/(app.log) src/(x.js) a spec.yaml");
});
