import { expect, test } from "vitest";
import { mediaItem } from "#shared/media-item.ts";
import { toMediaItem } from "./media-item.ts";

test("the viewer of pictures, films and sounds takes what an agent made; what is neither is heard", () => {
  const made = ["a.png", "a.mp4", "a.mp3", "a"].map((name) => toMediaItem({ path: `/${name}`, name, size: 3 }));
  expect(made.map((item) => mediaItem(item)?.file_type)).toEqual([1, 2, 3, 3]);
  expect(toMediaItem({ path: "/a.png", name: "a.png", size: 3, mtime: 9 })).toEqual({
    ...made[0],
    created_at: 9,
    updated_at: 9,
    taken_at: 9,
  });
});
