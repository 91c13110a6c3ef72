import { expect, test } from "vitest";
import { mediaEntry } from "./media-entry.ts";

const file = {
  ref_id: "r1",
  name: "tide.png",
  path: "/data/agents/a/output/tide.png",
  session_id: "",
  preview_path: "",
  size: 10,
  mtime: 20,
  type: "image",
};

test.each([
  ["a newer type reads as other", { ...file, type: "hologram" }, { ...file, type: "other" }],
  ["a width without height goes", { ...file, width: 3 }, file],
  ["a pair of dimensions stays", { ...file, width: 3, height: 2 }, { ...file, width: 3, height: 2 }],
  ["an interval that ends before it starts goes", { ...file, video_interval: { start: 2, end: 1 } }, file],
  ["a file without path is none", { ...file, path: "" }, undefined],
  ["a fractional size is none", { ...file, size: 1.5 }, undefined],
])("%s", (_, wire, expected) => {
  expect(mediaEntry(wire)).toEqual(expected);
});
