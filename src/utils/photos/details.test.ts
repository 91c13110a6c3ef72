import { expect, test } from "vitest";
import { photoDetailScrollGeometry } from "./detail-scroll.ts";
import { getFaceCropImageStyle } from "./face-crop.ts";
import { joinMediaPath, mapPhotoItemToMediaItem } from "./media-converters.ts";
import { similarHitsToItems } from "./similar.ts";

test("only what really looks like a photo is found, each once, and never the photo itself", () => {
  const hit = (path: string, name: string, distance?: number) => {
    const found = { path, name, file_id: "", file_type: 1, size: 1, created_at: 5 };
    return distance === undefined ? found : { ...found, distance };
  };
  const hits = [
    hit("/photos", "a.jpg", 0),
    hit("/photos/", "b.jpg", 0.1),
    hit("/photos", "b.jpg", 0.1),
    hit("/photos", "c.jpg"),
    hit("/photos", "d.jpg", 0.349),
    hit("/photos", "e.jpg", 0.35),
    hit("", "f.jpg", 0.2),
  ];
  const found = (most?: number) => similarHitsToItems(hits, "/photos//a.jpg", most).map(({ path }) => path);
  expect(found()).toEqual(["/photos/b.jpg", "/photos/c.jpg", "/photos/d.jpg", "f.jpg"]);
  expect(found(0)).toEqual(found());
  expect(found(0.5)).toContain("/photos/e.jpg");
});

test.each([
  // top, head, view, all: progress, where the track begins, where it comes to rest
  ["open", 0, 128, 600, 5000, 0, 128, undefined],
  ["hardly moved", 40, 128, 600, 5000, 0.357, 88, 0],
  ["nearly folded", 90, 128, 600, 5000, 0.804, 38, 128],
  ["folded", 300, 128, 600, 5000, 1, 16, undefined],
  ["a head of unknown height", 0, 0, 600, 5000, 0, 144, undefined],
  ["nothing to scroll", 0, 128, 600, 500, 0, 128, undefined],
  ["less to scroll than the head is high", 30, 200, 600, 700, 0.3, 170, 0],
  ["at the end of it", 99, 200, 600, 700, 1, 101, undefined],
])("the head of a page folds with its pictures: %s", (_, top, head, view, all, progress, trackTop, snapTarget) => {
  const geometry = photoDetailScrollGeometry(top, head, view, all);
  expect({ ...geometry, progress: Math.round(geometry.progress * 1000) / 1000 }).toEqual({
    distance: head || 144,
    progress,
    trackTop,
    snapTarget,
  });
});

test("a face stands in the middle of its round picture, which is never left empty at a side", () => {
  const natural = { width: 4000, height: 3000 };
  const container = { width: 100, height: 100 };
  for (const box of [
    [0.4, 0.4, 0.5, 0.55],
    [0, 0, 0.1, 0.1],
    [0.9, 0.8, 1, 1],
    [0, 0, 1, 1],
  ] as const) {
    const { left, top, width, height } = getFaceCropImageStyle(box, natural, container) ?? {
      left: 1,
      top: 1,
      ...natural,
    };
    expect([left <= 0, top <= 0, left + width >= 99.999, top + height >= 99.999]).toEqual([true, true, true, true]);
    const middle = left + ((box[0] + box[2]) / 2) * width;
    if (box[0] > 0 && box[2] < 1) expect(middle).toBeCloseTo(50);
  }
});

test("paths that come in two parts, and rows of the map", () => {
  const joined = [
    ["/photos/", "/a.jpg"],
    ["/photos/a.jpg", "a.jpg"],
    ["/", "a.jpg"],
    ["/photos/", ""],
    ["", ""],
  ].map(([base, name]) => joinMediaPath(base, name));
  expect(joined).toEqual(["/photos/a.jpg", "/photos/a.jpg", "/a.jpg", "/photos/", ""]);
  const row = { path: "/p/a.jpg", uni_key: "", file_type: 1, created_at: 7, width: 4, thumbnail_url: "/t" };
  expect(mapPhotoItemToMediaItem(row)).toEqual({
    path: "/p/a.jpg",
    filename: "a.jpg",
    file_type: 1,
    size: 0,
    created_at: 7,
    updated_at: 7,
    taken_at: 7,
    thumbnail_url: "/t",
    thumbnail_ready: true,
    extensions: { width: 4 },
    source: "user",
  });
  expect(mapPhotoItemToMediaItem({ ...row, file_type: 3 })).toBeUndefined();
});
