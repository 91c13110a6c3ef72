import { expect, test } from "vitest";
import { widestPlaces } from "./concerned-places.ts";

test("what an agent may reach is told by its widest places, wherever they were hidden", () => {
  const photos = Array.from({ length: 40 }, (_, at) => `/data/photos/2026/${at}.jpg`);
  expect(widestPlaces([...photos, "/data/letters/a.md", "/data/photos/x/../..", "/srv/site"])).toEqual([
    "/data/photos/x/../..",
    "/srv/site",
  ]);
  expect(widestPlaces(["/data/photos", "/data/photos-old", "/data/photos/"])).toEqual([
    "/data/photos",
    "/data/photos-old",
  ]);
  expect(widestPlaces(["/home", "/"])).toEqual(["/"]);
  // What only looks like the top of everything hides nothing.
  expect(widestPlaces([".", "/a\\..", "/etc"])).toEqual([".", "/a\\..", "/etc"]);
});
